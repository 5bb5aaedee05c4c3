import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { hex } from '../../base/bytes.ts'
import { argon2_derive, coreInit } from '../../core/index.ts'
import { BACKUP_KDF, checkKdfParams, checkPassStrength, deriveBackupKey, deriveKey, deriveVaultKey } from './derive.ts'
import { _argonCall, _terminateArgonWorker, plugWorker, sealElsewhere } from './worker.ts'

const salt = new Uint8Array(16).fill(5)
beforeAll(() => coreInit())

/** A thread whose answers the test gives. */
class Thread {
  static made: Thread[] = []
  onmessage: ((event: { data: unknown }) => void) | null = null
  onerror: (() => void) | null = null
  asked: { id: number; op: string; m?: number }[] = []
  ended = false
  constructor() {
    Thread.made.push(this)
  }
  postMessage(request: { id: number; op: string }): void {
    this.asked.push(request)
  }
  terminate(): void {
    this.ended = true
  }
  answer(at: number, key: Uint8Array): void {
    this.onmessage?.({ data: { id: this.asked[at]!.id, ok: true, key } })
  }
}
const withThreads = () => plugWorker({ start: async () => new Thread() as unknown as Worker, prepare() {}, core: () => null })
afterEach(() => {
  _terminateArgonWorker()
  Thread.made = []
  vi.useRealTimers()
})

describe('keys from what a person types', () => {
  it('are the same wherever they are computed', async () => {
    const here = hex(argon2_derive('слово', salt))
    expect(hex(await deriveKey('слово', salt))).toBe(here)
    withThreads()
    const pending = deriveKey('слово', salt)
    await vi.waitFor(() => expect(Thread.made[0]?.asked).toHaveLength(1))
    _terminateArgonWorker()
    expect([hex(await pending), Thread.made[0]!.ended]).toEqual([here, true])
  })

  it('choose the old derivation by the missing marker, and never take its numbers', async () => {
    withThreads()
    void deriveVaultKey('pw', salt, { m: 1, t: 9, p: 9 })
    void deriveVaultKey('pw', salt, null)
    await vi.waitFor(() => expect(Thread.made[0]?.asked).toHaveLength(2))
    expect(Thread.made[0]!.asked).toMatchObject([{ op: 'argon2ex', m: 262144, t: 1, p: 1 }, { op: 'argon2' }])
    Thread.made[0]!.answer(0, salt)
    Thread.made[0]!.answer(1, salt)
    await expect(deriveVaultKey('pw', salt, { m: 1, t: 1, p: 1, ks: { v: 1, id: 'a', kcv: 'b', lvl: '' } })).rejects.toMatchObject({ ks: 'unavailable' })
  })

  it('seal a record as they were when it was made, also where a lock wipes them before the thread runs', async () => {
    withThreads()
    const key = salt.slice()
    void sealElsewhere(key, ['дневник'])
    key.fill(0)
    await vi.waitFor(() => expect(Thread.made[0]?.asked).toMatchObject([{ op: 'seal', key: salt }]))
  })

  it('end a thread that gives no answer before the caller does its work', async () => {
    vi.useFakeTimers()
    withThreads()
    const late = _argonCall({ op: 'psk', pw: 'x', aSign: salt, bSign: salt }).catch((error: Error) => [error.message, Thread.made[0]!.ended])
    await vi.advanceTimersByTimeAsync(30_000)
    expect(await late).toEqual(['argon timeout', true])
  })

  it('wait for no file that hangs on its way: whoever stands at the lock, with whichever password, is answered by the page itself', async () => {
    vi.useFakeTimers()
    const here = hex(argon2_derive('слово', salt))
    let arrive = (_thread: Worker): void => {}
    plugWorker({ start: () => new Promise((there) => { arrive = there }), prepare() {}, core: () => null })
    const first = deriveKey('слово', salt)
    await vi.advanceTimersByTimeAsync(3000)
    expect(hex(await first)).toBe(here)
    // The next one does not wait a second time.
    expect(hex(await deriveKey('слово', salt))).toBe(here)
    arrive(new Thread() as unknown as Worker)
    await vi.advanceTimersByTimeAsync(0)
    void deriveKey('слово', salt)
    await vi.advanceTimersByTimeAsync(0)
    expect(Thread.made[0]!.asked).toHaveLength(1)
  })

  it('of an export file are not tried again on this thread once another has failed', async () => {
    withThreads()
    const failed = deriveBackupKey('pw', salt, { m: 65536 })
    await vi.waitFor(() => expect(Thread.made[0]?.asked).toHaveLength(1))
    expect(Thread.made[0]!.asked[0]).toMatchObject({ op: 'argon2ex', m: 65536, t: 1, p: 1 })
    Thread.made[0]!.onmessage!({ data: { id: 1, ok: false, err: 'out of memory' } })
    await expect(failed).rejects.toMatchObject({ message: 'out of memory', bkStage: 'kdf' })
    expect(Thread.made[0]!.ended).toBe(true)
  })
})

it('a profile from a file is bounded before anything derives', async () => {
  for (const [m, t, p] of [[1048576, 1, 1], [262144, 4, 1], [8, 1, 1], [64, 1, 8]]) expect(checkKdfParams({ m, t, p })).toEqual({ m, t, p })
  for (const [m, t, p] of [[786432, 2, 1], [0, 1, 1], [64, 5, 1], [4096, 1, 9], [1.5, 1, 1], ['64', 1, 1], [7, 1, 1], [63, 1, 8]]) {
    expect(() => checkKdfParams({ m, t, p })).toThrow('bad-kdf-params')
  }
  await expect(deriveBackupKey('pw', salt, { t: 40 })).rejects.toThrow('bad-kdf-params')
})

it('an export asks a phone for no more memory than its page gets, whatever the phone calls itself', () => {
  const asked = (userAgent: string, maxTouchPoints = 0) => {
    vi.stubGlobal('navigator', { userAgent, maxTouchPoints })
    return BACKUP_KDF().m
  }
  const desktop = 'Mozilla/5.0 (X11; Linux x86_64)'
  const inBrowser = [asked(desktop), asked('Mozilla/5.0 (Macintosh)'), asked('Mozilla/5.0 (Macintosh)', 5), asked('Mozilla/5.0 (Linux; Android 15)')]
  vi.stubGlobal('zelnaShell', { platform: 'android', methods: [] })
  expect([...inBrowser, asked(desktop)]).toEqual([786_432, 786_432, 262_144, 262_144, 262_144])
  vi.unstubAllGlobals()
})

it.each([
  ['', 'не короче 8 символов'],
  ['abcdefg1!', 'нужна хотя бы одна заглавная буква'],
  ['Ωbcdefg1!', 'нужна хотя бы одна заглавная буква'],
  ['Ёжиктуман!', 'нужна хотя бы одна цифра'],
  ['Ёжиктуман1', 'нужен хотя бы один особый символ'],
  ['Ёжик туман1', null],
])('a new password %j: %s', (pw, verdict) => expect(checkPassStrength(pw)).toBe(verdict))
