import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { dec, hex, unhex } from '../../base/bytes.ts'
import { account_new, account_sign, coreInit, open_local, session_seed } from '../../core/index.ts'
import { acquainted } from '../../core/people.fixture.ts'
import { sidOf } from '../../messaging/index.ts'
import { clearState, state } from '../../state/state.ts'
import type { OutFrame } from '../../state/types.ts'
import { deriveBackupKey, loadInner } from '../../vault/index.ts'
import { ANNA, anna } from '../device.fixture.ts'
import { exportInner } from './inner.ts'
import { sealBundleWithPassword } from './seal.ts'

// The real derivation with a thousandth of its memory.
vi.mock('../../core/index.ts', async (load) => {
  const { quickDerivation } = await import('../../core/quick.fixture.ts')
  return { ...(await load<typeof import('../../core/index.ts')>()), argon2_derive_ex: quickDerivation }
})

let session: Uint8Array
beforeAll(() => coreInit())
beforeEach(() => {
  clearState()
  const [me] = acquainted()
  session = me.session
  Object.assign(state, { account: me.account, selfStatus: 'invisible', sendCtr: { [ANNA]: 7 }, sessions: { [ANNA]: session } })
  state.outFrames[ANNA] = [{ ctr: 6 } as unknown as OutFrame]
  state.nsVault = {}
})
const read = (optical: boolean) => JSON.parse(exportInner(optical))

it('a file carries no session, only what keeps a repeated first text from bringing one back', () => {
  const seed = hex(session_seed(session))
  const inner = read(false)
  expect(inner).toMatchObject({ selfStatus: 'invisible', seedHist: { [ANNA]: [seed] }, account: hex(state.account!) })
  for (const field of ['sessions', 'sendCtr', 'outFrames', 'recvCursor', 'pendingFirst']) expect(inner).not.toHaveProperty(field)
  state.seedHist[ANNA] = [...Array.from({ length: 15 }, (_, i) => `0${i}`), seed]
  expect(read(false).seedHist[ANNA]).toEqual(state.seedHist[ANNA])
})

it('a file names what was sealed and has not left: a group’s copies and deletions would never go again', () => {
  state.contacts[ANNA] = anna()
  state.outFrames[ANNA] = [{ gm: ['a group', 'a text'], n: 4, t: 1 }, { cf: '0a', n: 5, t: 2 }]
  const s = sidOf(ANNA)
  const waiting = { gmU: [{ gm: ['a group', 'a text'], n: 4, s, t: 1 }], ctlU: [{ p: '0a', n: 5, s, t: 2 }] }
  expect(read(false).contacts[ANNA]).toMatchObject(waiting)
  expect(read(true).contacts[ANNA]).not.toHaveProperty('gmU')
  expect(state.contacts[ANNA]).not.toHaveProperty('gmU')
})

it.each(['0b01020304', '0601020304'])('a file asks once more to clear or delete a chat on both sides when that was sealed and has not left, ahead of all that was said since', (p) => {
  state.contacts[ANNA] = anna()
  state.outFrames[ANNA] = [{ cf: p, n: 5, t: 2 }]
  state.outbox = [{ key: ANNA, text: 'said since', ts: 3, id: 'two' }]
  expect(read(false).outbox).toMatchObject([{ key: ANNA, ctrl: 'frame', p, ts: 2 }, { id: 'two' }])
  expect(state.outbox).toHaveLength(1)
})

it('a move takes the sessions along as they stand', () => {
  expect(read(true)).toMatchObject({ sessions: { [ANNA]: hex(session) }, sendCtr: { [ANNA]: 7 }, outFrames: { [ANNA]: [{ ctr: 6 }] } })
})

it('a bundle opens with its password and nothing else, and loads as the account that it was', async () => {
  const frozen: number[] = []
  const bundle = JSON.parse(await sealBundleWithPassword('Secret-Pass1', true, () => {
    const text = exportInner(true)
    frozen.push(text.length)
    return text
  }))
  expect([bundle.v, bundle.status, frozen.length]).toEqual([2, 'invisible', 1])
  const { salt, kdf, blob, ...rest } = JSON.parse(bundle.zelna)
  expect(rest).toEqual({ enc: 1, mode: 'pass' })
  const open = async (pw: string) => dec(open_local(await deriveBackupKey(pw, unhex(salt), kdf), unhex(blob)))
  await expect(open('Secret-Pass2')).rejects.toThrow()
  const identity = account_sign(state.account!)
  const inner = await open('Secret-Pass1')
  clearState()
  state.account = account_new()
  loadInner(inner)
  expect([state.mySign, state.sendCtr[ANNA]]).toEqual([identity, 7])
})
