/** What a payer hands over when somebody does not see their payment. The account finds its note again after each start by the receipt alone. */
import { codeKind } from '../registry/money/index.ts'
import type { Failed } from './answers.ts'
import { noteIncome } from './history.ts'
import type { Wallet } from './wallet.ts'

const MOST = 64
const entered = new WeakMap<object, Set<string>>()

export function isReceipt(text: string): boolean {
  try {
    return codeKind(text) === 'Q'
  } catch {
    return false
  }
}

export async function takeReceipt(wallet: Wallet, typed: string): Promise<{ ok: true; kind: 'receipt' } | Failed> {
  const text = typed.trim()
  const account = wallet.account!
  const known = new Set(account.income())
  const note = await account.enterReceipt(text, wallet.house.logs)
  // Its money is in the balance already. Whoever shows an old receipt again has paid nothing new.
  if (known.has(note)) return { err: 'there' }
  noteIncome(wallet, [note])
  const before = wallet.kept.q
  wallet.kept.q = [...before.filter((one) => one !== text), text].slice(-MOST)
  if (await wallet.save()) return { ok: true, kind: 'receipt' }
  wallet.kept.q = before
  return { err: 'readonly' }
}

/** Once in each life of the account, before its balance is told. */
export async function enterReceipts({ account, kept, house }: Wallet): Promise<void> {
  if (!account) return
  const done = entered.get(account) ?? new Set()
  entered.set(account, done)
  for (const text of kept.q) {
    if (done.has(text)) continue
    // One whose note is not there stays: it is money.
    await account.enterReceipt(text, house.logs).then(() => done.add(text), () => {})
  }
}
