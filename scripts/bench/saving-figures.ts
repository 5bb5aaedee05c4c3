/** Saves of small and large accounts, as a page feels them: how long nothing else can run. */
import { hex } from '../../src/base/bytes.ts'
import { account_new, coreInit, randomBytes } from '../../src/core/index.ts'
import { run } from '../../src/state/run.ts'
import { state } from '../../src/state/state.ts'
import type { Message } from '../../src/state/types.ts'
import {
  adoptPick, awaitWriterRole, idbDeviceSecret, keys, plugPage, plugVault, saveNow, startVault, syncIdentity, vaultBootPick, vaultSettle,
} from '../../src/vault/index.ts'
import { realPage } from '../../src/vault/index.view.ts'

const MESSAGES = 120
const SAVES = 9

export interface SavingFigure {
  contacts: number
  /** The save itself, up to the moment when the caller goes on. */
  held: number
  /** Every message written as text, which a save would cost without what it remembers. */
  everyMessage: number
}

const message = (at: number): Message => ({
  who: at % 2 ? 'me' : 'them', text: 'увидимся завтра у метро '.slice(0, 8 + (at * 7) % 17).repeat(2), ts: 1_700_000_000_000 + at, id: `m${at}`,
  mid: hex(randomBytes(8)), ...(at % 2 ? { sctr: at, st: 2, read: true } : { rctr: at }),
})

async function startAccount(): Promise<void> {
  plugPage(realPage())
  plugVault({ abandonSessions() {} })
  startVault()
  await coreInit()
  keys.vaultKey = keys.deviceSecret = await idbDeviceSecret()
  adoptPick(await vaultBootPick())
  state.account = account_new()
  syncIdentity()
  run._stateLoaded = true
  await awaitWriterRole()
}

const median = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1]!
const taken = (work: () => unknown): number => {
  const from = performance.now()
  work()
  return performance.now() - from
}

export async function figures(): Promise<SavingFigure[]> {
  await startAccount()
  const all: SavingFigure[] = []
  for (const contacts of [10, 100, 300]) {
    while (Object.keys(state.contacts).length < contacts) {
      const sign = randomBytes(32)
      state.contacts[hex(sign)] = { sign, dh: randomBytes(32), name: 'Аня', lastSeen: 1, unread: 0, messages: Array.from({ length: MESSAGES }, (_, at) => message(at)) }
      state.sessions[hex(sign)] = randomBytes(264)
    }
    const held: number[] = []
    const everyMessage: number[] = []
    for (let i = 0; i < SAVES; i++) {
      Object.values(state.contacts)[i]!.messages.push(message(MESSAGES + i))
      everyMessage.push(taken(() => Object.values(state.contacts).map((c) => JSON.stringify(c.messages))))
      held.push(taken(saveNow))
      await vaultSettle()
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
    all.push({ contacts, held: median(held), everyMessage: median(everyMessage) })
  }
  return all
}
