import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { ensureAudio, playInChatSound, playIncomingSound, playOoh, playSentSound, playSound, soundVol, vibrateMsg } from './cues.ts'

/** Frequency and peak of every tone that reaches the speaker. */
let heard: [frequency: number, peak: number][]
let felt: unknown[]
let ended: (() => void)[]
let silenced = 0

class FakeAudio {
  state = 'running'
  currentTime = 5
  destination = {}
  async suspend() {
    this.state = 'suspended'
  }
  async resume() {
    this.state = 'running'
  }
  createOscillator() {
    const swing = { frequency: { value: 0 }, disconnect: () => silenced++, connect: (gain: { peak: number }) => ({ connect: () => heard.push([swing.frequency.value, gain.peak]) }), start() {}, stop() {}, addEventListener: (_type: string, run: () => void) => ended.push(run) }
    return swing
  }
  createGain() {
    const node = {
      peak: 0,
      gain: {
        setValueAtTime() {},
        exponentialRampToValueAtTime(value: number) {
          node.peak = Math.max(node.peak, Math.round(value * 10_000) / 10_000)
        },
      },
    }
    return node
  }
}

beforeEach(() => {
  heard = []
  felt = []
  ended = []
  device.plug(memoryStore())
  vi.stubGlobal('AudioContext', FakeAudio)
  vi.stubGlobal('navigator', { vibrate: (pattern: unknown) => felt.push(pattern) })
})
afterEach(() => {
  end()
  vi.unstubAllGlobals()
})
const end = (): void => ended.splice(0).forEach((one) => one())

test.each([
  ['never set', null, 0.7], ['blank', ' ', 0.7], ['no number', 'loud', 0.7], ['too loud', '1.5', 1], ['below silence', '-1', 0], ['quiet', '0.25', 0.25],
])('the volume, %s', (_case, stored, volume) => {
  if (stored !== null) device.set('zelna_sound_vol', stored)
  expect(soundVol()).toBe(volume)
})

test('each cue follows its own switch', () => {
  device.set('zelna_sound_vol', '1')
  playIncomingSound()
  end()
  playInChatSound()
  playSentSound()
  expect(heard).toEqual([[680, 0.14], [680, 0.035], [990, 0.1]])

  heard = []
  device.set('zelna_sound', 'off')
  playIncomingSound()
  playInChatSound()
  playSentSound()
  expect(heard).toEqual([[990, 0.1]])

  heard = []
  device.set('zelna_sound_sent', '0')
  playSentSound()
  playSound('constructor')
  expect(heard).toEqual([[680, 0.14]])

  heard = []
  device.set('zelna_sound_vol', '0')
  playSound('ding')
  vibrateMsg()
  device.set('zelna_vib', '0')
  vibrateMsg()
  expect([heard, felt]).toEqual([[], [[30, 50, 30]]])
})

test('the audio sleeps once everything has sounded, and wakes for the next', () => {
  vi.useFakeTimers()
  const audio = ensureAudio()
  playSound('ding')
  vi.advanceTimersByTime(60_000)
  expect(audio.state).toBe('running')
  end()
  vi.advanceTimersByTime(5000)
  expect(audio.state).toBe('suspended')
  playSound('ding')
  expect(audio.state).toBe('running')
  // After a phone call.
  Object.assign(audio, { state: 'interrupted' })
  playSound('ding')
  expect(audio.state).toBe('running')
  vi.useRealTimers()
})

test('rings that nobody could hear before the first touch do not sound all at once with it', () => {
  const audio = ensureAudio() as unknown as FakeAudio
  const resume = vi.spyOn(audio, 'resume').mockImplementation(() => new Promise(() => {}))
  audio.state = 'suspended'
  silenced = 0
  for (let i = 0; i < 30; i++) playSound('ding')
  expect([heard.length, silenced]).toEqual([60, 58])
  resume.mockRestore()
  ensureAudio()
})

test('forty messages in one moment are as loud as one, and the next one is heard again', () => {
  for (const play of [playIncomingSound, playInChatSound]) {
    heard = []
    for (let i = 0; i < 40; i++) play()
    expect(heard).toHaveLength(1)
    end()
    play()
    expect(heard).toHaveLength(2)
    end()
  }
})

test('a device without sound or vibration stays silent and fails nobody', () => {
  vi.stubGlobal('AudioContext', undefined)
  vi.stubGlobal('navigator', {})
  expect(() => { playSound('ding'); vibrateMsg() }).not.toThrow()
})

test('without its file the recorded sound is two notes each time, and the file is asked for once', async () => {
  const asked = vi.fn(async () => ({ ok: false }))
  vi.stubGlobal('fetch', asked)
  await Promise.all([playOoh(1), playOoh(1)])
  expect([heard, asked.mock.calls.length]).toEqual([[[760, 0.16], [520, 0.16], [760, 0.16], [520, 0.16]], 1])
})
