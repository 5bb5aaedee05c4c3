/** Saves of small and large accounts, as a page feels them: how long nothing else can run. */
import { sleep } from '../../src/base/time.ts'
import { account_new, coreInit, randomBytes } from '../../src/core/index.ts'
import { run } from '../../src/state/run.ts'
import { state } from '../../src/state/state.ts'
import {
  adoptPick, awaitWriterRole, idbDeviceSecret, keys, loadInner, plugPage, plugVault, plugWorker, saveNow, startVault, syncIdentity, vaultBootPick,
  vaultSettle,
} from '../../src/vault/index.ts'
import { realPage, realWorker } from '../../src/vault/index.view.ts'
import { befriend, chatter } from './stranger.ts'

const MESSAGES = 120
const SAVES = 15

export interface SavingFigure {
  contacts: number
  /** With groups, channels and pictures as well. */
  old?: true
  /** The save itself, up to the moment when the caller goes on. */
  held: number
  /** The longest that the page stood still until the disk had it. */
  later: number
  /** Every message written as text, which a save would cost without what it remembers. */
  everyMessage: number
}

async function startAccount(): Promise<void> {
  plugPage(realPage())
  plugWorker(realWorker())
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

/** The longest time for which no message came through until `end`. */
async function longestStill(end: Promise<unknown>): Promise<number> {
  const { port1, port2 } = new MessageChannel()
  let longest = 0
  let last = performance.now()
  port1.onmessage = () => {
    const at = performance.now()
    longest = Math.max(longest, at - last)
    last = at
    port2.postMessage(0)
  }
  port2.postMessage(0)
  await end
  port1.close()
  return longest
}

export async function figures(): Promise<SavingFigure[]> {
  await startAccount()
  const all: SavingFigure[] = []
  for (const contacts of [10, 100, 300]) {
    while (Object.keys(state.contacts).length < contacts) befriend(Object.keys(state.contacts).length, chatter(MESSAGES))
    all.push(await saves())
  }
  loadInner(await (await fetch('old.json')).text())
  syncIdentity()
  all.push({ ...await saves(), old: true })
  return all
}

async function saves(): Promise<SavingFigure> {
  const contacts = Object.keys(state.contacts).length
  const held: number[] = []
  const later: number[] = []
  const everyMessage: number[] = []
  for (let i = 0; i < SAVES; i++) {
    const [key, c] = Object.entries(state.contacts)[i % contacts]!
    c.messages.push(...chatter(1))
    c.lastSeen = Date.now()
    state.sessions[key] = randomBytes(state.sessions[key]!.length)
    everyMessage.push(taken(() => Object.values(state.contacts).map((one) => JSON.stringify(one.messages))))
    await sleep(50)
    held.push(taken(saveNow))
    later.push(await longestStill(vaultSettle()))
    await sleep(50)
  }
  return { contacts, held: median(held), later: median(later), everyMessage: median(everyMessage) }
}
