import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { gConcat } from '../../base/bytes.ts'
import { clearState } from '../../state/state.ts'
import { neighbours, plugNeighbours, type MailStem } from '../ports.ts'
import { sendDueMarks } from './holds.ts'
import { mail, type MailState } from './state.ts'

const bits: number[] = []
vi.mock('../../core/index.ts', async (load) => ({
  ...(await load<object>()),
  mail2_grind_hold_bits: (_id: Uint8Array, _until: number, work: number) => (bits.push(work), Uint8Array.of(work)),
  mail2_hold_request: (body: Uint8Array) => body,
  mail2_answer: ([code]: Uint8Array) => (code === 255 ? -1 : code),
}))

const { stem } = neighbours
const plan = { takeDue: () => gConcat(new Uint8Array(16), Uint8Array.of(0, 0, 0, 9, 0)), maySend: () => true, sent: vi.fn(), failed: vi.fn() }
beforeEach(() => {
  clearState()
  bits.length = 0
  mail.m2 = { h: plan } as unknown as MailState
})
afterEach(() => {
  mail.m2 = null
  plugNeighbours({ stem })
  vi.clearAllMocks()
})

/** What each far relay says in turn; null: the way there fails. */
test.each<[string, (number | null)[], 'sent' | 'failed', number[]]>([
  ['two relays took it', [0, 0], 'sent', [20]],
  ['one took it, and the way to the next one failed', [0, null], 'sent', [20]],
  ['the price had gone up', [4, 0, 4, 0], 'sent', [20, 21, 22]],
  ['it stays too cheap', [4, 4, 4, 4, 4, 0], 'failed', [20, 21, 22, 23, 24]],
  ['both refused', [1, 1], 'failed', [20]],
  ['nobody is in reach', [null], 'failed', [20]],
  ['no mail is served there', [255, 0], 'failed', [20]],
])('a mailbox counts as held when some relay holds it: %s', async (_case, answers, verdict, work) => {
  const relays = answers.values()
  const mark: MailStem['mark'] = async () => {
    const code = relays.next().value
    if (typeof code !== 'number') throw new Error('no way')
    return { answer: Uint8Array.of(code), relay: 'ab' }
  }
  plugNeighbours({ stem: () => ({ mark }) as unknown as MailStem })
  sendDueMarks()
  await vi.waitFor(() => expect(plan.sent.mock.calls.length + plan.failed.mock.calls.length).toBe(1))
  expect([plan[verdict].mock.calls.length, bits]).toEqual([1, work])
})
