/*
 * Runs nupInstall against a plugged shell and checks when it asks for the installation, and when
 * it lets sending go on again. Saving is stubbed to succeed, so what stops a release here is a
 * call, a running export or the phone's installer. The default shell is a phone whose status
 * answers stay open in `say` until a test gives them, in whatever order it likes. run and nup are
 * shared by the tests, so each installation has to be over before another can begin.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { plugScreens, type Screens } from '../base/screens.ts'
import { lockBusy } from '../lock/index.ts'
import { run } from '../state/run.ts'
import { nupInstall } from './install.ts'
import { plugUpdater, type Answer, type NupNative, type Status } from './native.ts'
import { heedCalls, nup } from './state.ts'

vi.mock('../vault/index.ts', async (real) => ({
  ...(await real<object>()), keys: {}, saveNow() {}, saveFlush() {}, vaultSettle: async () => {}, saveAhead: async () => true, verifyPersisted: () => true, relayBusy: () => false,
}))

/** What the phone's installer says, as soon as somebody lets it. */
let say: ((status: Answer<Status>) => void)[]
beforeEach(() => {
  vi.useFakeTimers()
  device.plug(memoryStore())
  plugScreens({ toast() {} } as Partial<Screens> as Screens)
  say = []
  plugUpdater({ platform: 'android', install: async () => ({}), status: () => new Promise((answer) => say.push(answer)) } as Partial<NupNative> as NupNative)
  nup.state = 'ready'
})
afterEach(() => void vi.useRealTimers())

async function install(): Promise<void> {
  const handedOver = nupInstall()
  // On Android nupInstall sleeps 6000 ms before it asks the shell, so the clock must move before
  // the promise can be awaited.
  await vi.advanceTimersByTimeAsync(6100)
  await handedOver
}
/** The next question to the installer, `after` others that wait for their answer. */
async function asked(after: number): Promise<(status: Answer<Status>) => void> {
  // One tick of the watch. It asks again even while earlier questions are open, so `say` grows by
  // one each time.
  await vi.advanceTimersByTimeAsync(1500)
  expect(say).toHaveLength(after + 1)
  return say[after]!
}

test('a call that comes while all is being saved is not cut off: the release waits', async () => {
  const asks = vi.fn(async () => ({}))
  plugUpdater({ platform: 'windows', install: asks } as Partial<NupNative> as NupNative)
  let rings = false
  heedCalls(() => rings)
  const handedOver = nupInstall()
  // nupInstall has run up to its first await and found no call; only its second look, after the
  // saving, can find this one.
  rings = true
  await handedOver
  heedCalls(() => false)
  expect([asks.mock.calls.length, run.nupInstalling, run._fetchFrozen, nup.state]).toEqual([0, false, false, 'ready'])
})

test('a copy of the account that is being written is not cut off either, and the release can be installed once it is whole', async () => {
  const asks = vi.fn(async () => ({}))
  plugUpdater({ platform: 'windows', install: asks } as Partial<NupNative> as NupNative)
  lockBusy('export', true)
  await nupInstall()
  expect([asks.mock.calls.length, run.nupInstalling]).toEqual([0, false])
  lockBusy('export', false)
  await nupInstall()
  expect(asks.mock.calls.length).toBe(1)
  // Lets the EXIT_MS timer run, which clears run.nupInstalling; while that is set, nupInstall
  // returns at once.
  await vi.advanceTimersByTimeAsync(15_000)
})

test('what a phone says late of an installation that was called off does not let texts go during the next one', async () => {
  await install()
  const late = await asked(0)
  const prompt = await asked(1)
  // The second question is answered first: that ends the watch, while the first stays open.
  prompt({ install: { state: 'aborted' } })
  await vi.advanceTimersByTimeAsync(0)
  expect(run.nupInstalling).toBe(false)

  await install()
  // This answer belongs to the first watch. `watch !== mine` drops it; otherwise finish would end
  // the second installation while the installer may still stop the process.
  late({ install: { state: 'aborted' } })
  await vi.advanceTimersByTimeAsync(0)
  expect(run.nupInstalling).toBe(true)
})
