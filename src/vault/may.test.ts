import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { plugScreens } from '../base/screens.ts'
import { useLanguage } from '../base/text.ts'
import { clearRun, run } from '../state/run.ts'
import { clearState, state } from '../state/state.ts'
import { keys } from './secrets.ts'
import { job, jobStates, lookAtJobs, may, mayChange, WORK, type Obstacle, type Tempo, type Work } from './may.ts'

const notices: string[] = []
beforeEach(() => {
  vi.useFakeTimers({ now: 1_800_000_000_000 })
  device.plug(memoryStore())
  clearState()
  clearRun()
  notices.length = 0
  keys.vaultKey = new Uint8Array(32)
  useLanguage('en')
  plugScreens({ toast: (text) => void notices.push(text), uiAlert: async () => {}, uiConfirm: async () => true, uiPrompt: async () => undefined, markDirty() {} })
})
afterEach(() => void vi.useRealTimers())

const all = WORK
const SEALS: Work[] = ['seal', 'fetch', 'publish', 'upload', 'keys', 'archive', 'presence', 'outbox']
/** Each with what must not run then, whatever else may. */
const CONDITIONS: [Obstacle, () => void, readonly Work[]][] = [
  ['reading', () => void device.set('zelna_liveness', JSON.stringify({ id: 'another tab', ts: Date.now() })), all.filter((work) => work !== 'begin' && work !== 'client')],
  ['moved', () => void (state.migrated = true), [...SEALS, 'download', 'read', 'represent', 'post']],
  ['stuck', () => void (run.saveWedged = true), ['seal', 'fetch', 'publish', 'upload', 'collect', 'post']],
  ['locking', () => void (run.locking = true), all],
  ['wiped', () => void (run._wiped = true), all],
  ['handingOver', () => void (run._yieldPending = true), ['begin', 'fetch', 'download', 'publish', 'upload', 'archive', 'outbox']],
  ['importing', () => void (run._adopting = true), ['begin', 'fetch', 'download', 'publish', 'upload', 'archive', 'outbox', 'keys', 'presence', 'collect']],
  ['installing', () => void (run.nupInstalling = true), ['begin', 'publish', 'upload', 'post']],
  ['leaving', () => void (run._fetchFrozen = true), ['fetch']],
]

test.each(CONDITIONS)('%s: nothing runs that must not', (_name, become, stopped) => {
  expect(WORK.filter((work) => !may(work))).toEqual([])
  const ran: string[] = []
  const clocks = WORK.map((needs) => job({ name: needs, needs, due: () => (ran.includes(needs) ? [] : [needs]), run: async () => void ran.push(needs) }))
  become()
  for (const clock of clocks) clock.look()
  expect(WORK.filter((work) => !ran.includes(work)).toSorted()).toEqual([...stopped].toSorted())
})

test('a press in a tab that only reads, or on a device whose account has moved, changes nothing and is told why', () => {
  expect([mayChange(), mayChange('represent')]).toEqual([true, true])
  state.migrated = true
  expect([mayChange(), mayChange('represent'), notices.length]).toEqual([true, false, 1])
  CONDITIONS[0]![1]()
  expect([mayChange(), mayChange('represent'), notices.length]).toEqual([false, false, 3])
})

test('work that is refused rests longer each time; what was stopped goes on as soon as it may', async () => {
  const tempo: Tempo = [3000, 10_000]
  const chance = vi.spyOn(Math, 'random').mockReturnValue(0.5)
  const begun: number[] = []
  let refuses = true
  let stopped = false
  const clock = job({
    name: 'tries', needs: 'upload',
    due: () => (begun.length < 6 ? ['a'] : []),
    async run(item, goesOn) {
      begun.push(Date.now())
      if (refuses) return void clock.later(item, tempo)
      run._yieldPending = true
      stopped = !goesOn()
    },
  })
  const beats = async (seconds: number): Promise<void> => {
    for (let second = 0; second < seconds; second++) {
      lookAtJobs()
      await vi.advanceTimersByTimeAsync(1000)
    }
  }
  await beats(40)
  const rests = begun.slice(1).map((at, before) => at - begun[before]!)
  expect(rests).toEqual([3000, 6000, 10_000, 10_000, 10_000])
  expect(jobStates().find(({ name }) => name === 'tries')).toMatchObject({ running: 0, waiting: 1 })

  chance.mockRestore()
  refuses = false
  begun.length = 0
  clock.soon('a')
  await beats(5)
  expect([begun.length, stopped]).toEqual([1, true])
  run._yieldPending = false
  lookAtJobs()
  expect(begun.length).toBe(2)
})

test('exact waits end on their second, also between two beats', async () => {
  const tempo: Tempo = [1500, 5000, true]
  const begun: number[] = []
  const clock = job({
    name: 'exact', needs: 'client', due: () => (begun.length < 5 ? ['a'] : []),
    async run(item) {
      begun.push(Date.now())
      clock.later(item, tempo)
    },
  })
  clock.look()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(begun.slice(1).map((at, before) => at - begun[before]!)).toEqual([1500, 3000, 5000, 5000])
})

test('a clock that is set back holds up no work', async () => {
  let tries = 0
  const clock = job({
    name: 'late', needs: 'upload', due: () => (tries < 2 ? ['a'] : []),
    run: async (item) => {
      tries++
      clock.later(item, [3000, 10_000])
    },
  })
  clock.look()
  await vi.advanceTimersByTimeAsync(0)
  vi.setSystemTime(Date.now() - 30 * 86_400_000)
  await vi.advanceTimersByTimeAsync(13_000)
  clock.look()
  expect(tries).toBe(2)
})
