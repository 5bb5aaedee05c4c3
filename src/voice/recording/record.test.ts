import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hush, isRecording, joinAudible, plugEyes } from '../../base/audible.ts'
import { conversation, noConversations, plugConversations, type Conversation, type PreparedFile } from '../../chats/index.ts'
import { plugLock } from '../../lock/index.ts'
import { clearState, state } from '../../state/state.ts'
import type { Microphone } from './microphone.ts'
import { cancelVoiceRec, startVoiceRec, stopVoiceRecAndSend, voiceElapsedMs, voiceRec, voiceTogglePause } from './record.ts'

const ANNA = 'a'.repeat(64)
const vault = vi.hoisted(() => ({ readOnly: false }))
vi.mock('../../vault/role.ts', async (load) => ({ ...(await load<object>()), amSecondary: () => vault.readOnly }))
vi.mock('../../vault/index.ts', async (load) => ({ ...(await load<object>()), save() {} }))

let rings = false
const phone = joinAudible({ talks: () => rings })
let sent: (PreparedFile['as'])[]
let log: string[]
let lost = false
const microphone: Microphone = {
  level: () => 0,
  pause: () => void log.push('pause'),
  resume: () => !lost && !!log.push('resume'),
  drop: () => void log.push('drop'),
  finish: async () => ({ bytes: new Uint8Array(9), wave: [1] }),
}
let away = false
plugEyes((sheet) => !away && sheet === 'voiceModal')
const begin = (open = async (): Promise<Microphone | undefined> => microphone) => startVoiceRec(async () => {}, open)

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('isSecureContext', true)
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia() {} } })
  clearState()
  state.selected = ANNA
  sent = []
  log = []
  vault.readOnly = false
  rings = false
  const chat = { key: ANNA, takesRecordings: true, async sendFile({ as }: PreparedFile) { return !!sent.push(as) } } as unknown as Conversation
  const person = { all: () => [chat], find: (key: string) => (key === ANNA ? chat : { ...chat, key } as Conversation), open() {} }
  plugConversations({ notes: noConversations, group: noConversations, channel: noConversations, person })
})
afterEach(() => {
  cancelVoiceRec()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

test('after a minute of sound a note goes by itself; pauses do not count', async () => {
  await begin()
  await pass(40)
  voiceTogglePause()
  await pass(100)
  voiceTogglePause()
  await pass(19)
  expect([sent, Math.round(voiceElapsedMs(voiceRec()!) / 1000)]).toEqual([[], 59])
  await pass(2)
  expect([sent, voiceRec()]).toEqual([[{ kind: 'voice', dur: 60, wave: [1] }], undefined])
})

test('neither a clock that is set nor a laptop that sleeps makes a note leave in the middle of a word, or go on past its minute', async () => {
  await begin()
  await pass(5)
  vi.setSystemTime(Date.now() + 3_600_000)
  await pass(5)
  vi.setSystemTime(Date.now() - 7_200_000)
  await pass(40)
  expect([sent, voiceRec()?.phase]).toEqual([[], 'recording'])
  await pass(10)
  expect(sent).toEqual([{ kind: 'voice', dur: 60, wave: [1] }])
})

test('a call pauses the recording, and nothing said during one goes by itself', async () => {
  await begin()
  await pass(5)
  rings = true
  hush(phone)
  await pass(120)
  voiceTogglePause()
  await pass(120)
  expect([sent, voiceRec()?.phase, log]).toEqual([[], 'paused', ['pause', 'resume', 'pause']])
  await stopVoiceRecAndSend()
  expect(sent).toHaveLength(1)
})

test.each([
  ['that nobody sees any more', (is: boolean) => void (away = is)],
  ['behind whose sheet another chat was opened', (is: boolean) => void (state.selected = is ? 'b'.repeat(64) : ANNA)],
])('a recording %s waits for its owner once its minute is over', async (_how, leave) => {
  await begin()
  await pass(5)
  leave(true)
  await pass(120)
  leave(false)
  await pass(120)
  expect([sent, voiceRec()?.phase]).toEqual([[], 'paused'])
  await stopVoiceRecAndSend()
  expect(sent).toEqual([{ kind: 'voice', dur: 60, wave: [1] }])
})

test('a headset that is switched off pauses the recording: what was said waits, and silence is not recorded', async () => {
  let loses = (): void => {}
  await startVoiceRec(async () => {}, async (_gone, tell) => {
    loses = tell
    return microphone
  })
  await pass(3)
  lost = true
  loses()
  voiceTogglePause()
  await pass(90)
  expect([voiceRec()?.phase, sent, log]).toEqual(['paused', [], ['pause']])
  await stopVoiceRecAndSend()
  lost = false
  expect(sent).toEqual([{ kind: 'voice', dur: 3, wave: [1] }])
})

test('nothing plays on into a recording, and nothing else begins while one is there', async () => {
  const rest = vi.fn()
  joinAudible({ rest })
  await begin()
  expect([rest.mock.calls.length, isRecording()]).toEqual([1, true])
  cancelVoiceRec()
  expect(isRecording()).toBe(false)
})

test('while another tab writes a note waits in its sheet, and none is begun', async () => {
  await begin()
  await pass(3)
  vault.readOnly = true
  await stopVoiceRecAndSend()
  expect([sent, voiceRec()?.phase]).toEqual([[], 'paused'])
  vault.readOnly = false
  await stopVoiceRecAndSend()
  expect(sent).toEqual([{ kind: 'voice', dur: 3, wave: [1] }])

  vault.readOnly = true
  await begin()
  expect(voiceRec()).toBeUndefined()
})

test('a microphone that answers after the cancel is let go at once', async () => {
  let answer = (_found: Microphone): void => {}
  const started = begin(() => new Promise((found) => (answer = found)))
  await pass(1)
  cancelVoiceRec()
  answer(microphone)
  await started
  expect([log, sent, voiceRec()]).toEqual([['drop'], [], undefined])
})

test('a call that rings while the microphone is about to open keeps it shut', async () => {
  let answer = (_found: Microphone): void => {}
  const started = begin(() => new Promise((found) => (answer = found)))
  await pass(1)
  hush(phone)
  answer(microphone)
  await started
  expect([log, voiceRec()]).toEqual([['drop'], undefined])
})

test('what is said, or on its way, holds the lock off; a question for the microphone does not, nor a note that rests in its sheet, whoever made it rest', async () => {
  let held = false
  plugLock({ busyChanged: (_why, on) => void (held = on) })
  const { sendFile } = conversation(ANNA)!
  let atLeaving = false
  conversation(ANNA)!.sendFile = async (file) => {
    atLeaving = held
    return sendFile!(file)
  }
  await begin(async () => {
    expect(held).toBe(false)
    return microphone
  })
  expect(held).toBe(true)
  hush(phone)
  expect(held).toBe(false)
  voiceTogglePause()
  expect(held).toBe(true)
  await pass(61)
  expect([sent.length, atLeaving, held]).toEqual([1, true, false])
})
