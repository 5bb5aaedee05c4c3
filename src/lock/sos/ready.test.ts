/** What the settings call ready, a relay agrees to: with a real one. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { IDBFactory } from 'fake-indexeddb'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { Caller, dial, keyOf } from '../../../relay/caller.ts'
import { startRelay, type Relay } from '../../../relay/index.ts'
import { dec, unhex } from '../../base/bytes.ts'
import { plugIndexedDB } from '../../base/indexed.ts'
import { DAY_MS } from '../../base/time.ts'
import { readCard } from '../../contacts/index.ts'
import { friend, freshClient } from '../../contacts/people.fixture.ts'
import {
  coreInit, env_accept, randomBytes, req_delete_queue, req_fetch_queue, req_publish, req_register_queue, rotate_spk_force,
} from '../../core/index.ts'
import { midOf } from '../../messaging/session/ext.ts'
import { bringUpAll, plugWorld, relays, type RelaySocket } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import { idbDeviceSecret, keys } from '../../vault/index.ts'
import { decodeRequest } from '../../wire/index.ts'
import { sosSaveUser } from './bake.ts'
import { panicDeposit } from './deposit.ts'
import { alertsOf, loadSos } from './record.ts'
import { refreshSos } from './refresh.ts'
import { sosView } from './stands.ts'

let folder: string
let relay: Relay
let boris: ReturnType<typeof friend>
let line: Caller
const asBoris = (request: Uint8Array) => line.ask(decodeRequest(request))
const LINK = 7n
const view = () => sosView(loadSos({ soft: true }))

beforeAll(async () => {
  await coreInit()
  plugIndexedDB(new IDBFactory())
  plugWorld({
    webSocket(address) {
      const socket = new WebSocket(address)
      socket.binaryType = 'arraybuffer'
      return socket as unknown as RelaySocket
    },
  })
  freshClient()
  keys.deviceSecret = await idbDeviceSecret()
  Object.assign(keys, { vaultKey: randomBytes(32), vaultSaltHex: 'ab' })
  folder = await mkdtemp(join(tmpdir(), 'zelna-ready-'))
  relay = await startRelay({ data: folder })
  await bringUpAll(relay.line)
  boris = friend()
  await publish(req_publish(boris.account))
  line = await Caller.connect(dial(relay.line), keyOf(relay.line))
  await line.ask({ kind: 'Hello', anonymous: true })
  for (const label of [0n, LINK]) await asBoris(req_register_queue(boris.account, label, true, keyOf(relay.line)))
})
afterAll(async () => {
  line.close()
  for (const { idCh, anonCh } of relays) for (const channel of [idCh, anonCh]) channel.close()
  await relay.stop()
  await rm(folder, { recursive: true })
})

async function publish(request: Uint8Array): Promise<void> {
  const known = await Caller.connect(dial(relay.line), keyOf(relay.line))
  await known.ask({ kind: 'Hello', anonymous: false })
  await known.ask(decodeRequest(request))
  known.close()
}

async function letters(label: bigint): Promise<Uint8Array[]> {
  const answer = await asBoris(req_fetch_queue(boris.account, label, keyOf(relay.line), 0))
  if (answer.kind !== 'Envelopes') throw new Error(answer.kind)
  return answer.envelopes
}

test('the alert is no longer called ready once the friend took back the link, and is again when they name their own queue', async () => {
  await sosSaveUser(boris.card(LINK), 'Station')
  expect(view()).toBeNull()
  await asBoris(req_delete_queue(boris.account, LINK, keyOf(relay.line)))
  const tomorrow = Date.now() + DAY_MS
  vi.spyOn(Date, 'now').mockReturnValue(tomorrow)
  await refreshSos()
  expect(view()).toBe('moved')

  const { q } = readCard(boris.card())!
  state.contacts[boris.key] = { sign: unhex(boris.key), name: '', messages: [], unread: 0, lastSeen: 0, dh: null, mainQ: q! }
  expect(view()).toBe('rebind')
  await refreshSos()
  expect(view()).toBeNull()
  // Asking has left nothing there.
  expect(await letters(0n)).toEqual([])

  expect(await panicDeposit(relay.line, alertsOf(loadSos()!).slice(0, 1))).toBe(true)
  const [alert] = await letters(0n)
  const first = env_accept(boris.account, alert!)
  expect(dec(first.plaintext)).toContain('Station')
  // A copy of the account may lack every one-time key that relays hand out today.
  expect(env_accept(first.account, alert!).plaintext).toEqual(first.plaintext)
})

test('a call for help opens for a friend who went back to a copy of their account, though the alert was made anew since', async () => {
  expect(await sosSaveUser(boris.card(), 'Bridge')).toEqual({ ok: true })
  const copy = boris.account
  const nextWeek = Date.now() + 7 * DAY_MS
  vi.spyOn(Date, 'now').mockReturnValue(nextWeek)
  const { account, request } = rotate_spk_force(copy, nextWeek, 0)
  boris.account = account
  await publish(request)
  await refreshSos()
  const alerts: Uint8Array[] = []
  expect(await panicDeposit(relay.line, alertsOf(loadSos()!))).toBe(true)
  await vi.waitFor(async () => {
    alerts.push(...(await letters(0n)))
    expect(alerts.length).toBe(2)
  })
  const opened = (account: Uint8Array) => alerts.flatMap((alert) => {
    try {
      const { plaintext, ext } = env_accept(account, alert)
      return [`${dec(plaintext).includes('Bridge')} ${midOf(ext)}`]
    } catch {
      return []
    }
  })
  const [first, ...others] = opened(boris.account)
  // Who opens both shows one.
  expect([first, others, opened(copy)]).toEqual([expect.stringMatching(/^true [0-9a-f]{16}$/), [first], [first]])
})
