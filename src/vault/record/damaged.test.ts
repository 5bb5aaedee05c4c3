import { beforeAll, expect, test } from 'vitest'
import { hex } from '../../base/bytes.ts'
import { device, memoryStore } from '../../base/device.ts'
import { account_new, account_sign, coreInit } from '../../core/index.ts'
import { loadInner, stateToInner } from '../saving/inner.ts'

beforeAll(() => coreInit())

const ANNA = '0a'.repeat(32)
const CHANNEL = 'cd'.repeat(16)
const GROUP = 'ef'.repeat(16)
const said = {
  who: 'me', text: 'hi', ts: 5, id: 'a1', mid: '0123456789abcdef', was: [1], reply: { id: 'x', name: 'n', text: 't' }, loc: { a: 'b' },
  file: { id: 'f12345', name: 'a', mime: 'b', size: 4, wave: [1] }, media: [{ t: 1 }], gFail: [ANNA],
}
/** Something in every field that is looked into. */
const sample = () => ({
  contacts: {
    saved: { saved: true, name: 'x', messages: [said] },
    [ANNA]: {
      sign: hex(account_sign(account_new())), name: 'Ann', messages: [said], q: { id: 'aa', token: 'bb' }, sx: { r: 'i', t0: 4 }, lockQ: [{}],
      bellTx: { s: 'x', on: 1, cap: 1, at: 2 }, avBlob: 'f12345', avTag: '0123456789abcdef', avMime: 'image/png',
    },
  },
  channels: { [CHANNEL]: { posts: [{ i: 1, media: [{ fid: 'x', blobFail: 1 }], pend: 1 }], outq: [{ i: 1, req: 'aa' }], arch: [{ i: 1, req: 'bb' }], archAv: { i: 1, req: 'aa' } } },
  groups: { [GROUP]: { roster: [ANNA], log: [{ wire: 'aa' }], messages: [said], told: { [ANNA]: 1 }, words: [{ frame: 'aa', due: [ANNA] }] } },
  sessions: { [ANNA]: '0102' }, recvDone: { [ANNA]: [5] }, stuckSince: { [ANNA]: { at: 1, ts: 2 } }, outFrames: { [ANNA]: [{ rs: {} }] }, pendingInit: [ANNA],
  pendingFirst: { [ANNA]: { req: 'aa' } }, outbox: [{ key: ANNA }], spool: [{ id: 'aa' }], seen: ['aa'], seedHist: { [ANNA]: ['aa'] }, ephDead: { [ANNA]: ['0123456789abcdef'] },
  rxMid: { [ANNA]: [['0123456789abcdef', 5]] }, ackRx: { [ANNA]: { n: 1, hi: [2], sk: null } }, rkLog: [1], vgen: 5, xfer: { [`${ANNA}/a`]: { meta: {}, have: [1] } },
  invites: [{ label: 5, name: 'Anna' }], revoked: [6], myAvatar: { id: 'f12345', tag: '0123456789abcdef', mime: 'image/png', at: 4 }, m2: { q: [] },
})

test('no single damaged value shuts an account out or keeps it from being saved, but for the keys of its people', () => {
  device.plug(memoryStore())
  const account = hex(account_new())
  const places: string[][] = []
  const walk = (value: unknown, path: string[]): void => {
    if (path.length) places.push(path)
    if (typeof value === 'object' && value) for (const [key, held] of Object.entries(value)) walk(held, [...path, key])
  }
  const whole = sample()
  walk(whole, [])
  const refused = new Set<string>()
  for (const path of places) {
    for (const damage of [null, 5, 'x', [], {}, [null], [5], { [ANNA]: null }]) {
      const inner = structuredClone(whole) as Record<string, unknown>
      const owner = path.slice(0, -1).reduce((held, key) => held[key] as typeof inner, inner)
      owner[path.at(-1)!] = damage
      try {
        loadInner(JSON.stringify({ ...inner, account }))
        loadInner(stateToInner())
      } catch {
        refused.add(path.join('.').replace(ANNA, 'ANNA'))
      }
    }
  }
  expect([...refused]).toEqual(['contacts', 'contacts.saved', 'contacts.saved.saved', 'contacts.ANNA', 'contacts.ANNA.sign'])
})
