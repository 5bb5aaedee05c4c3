/*
 * Tests the choice of a lens in two steps: first the bare decision over lists of lenses, then the
 * whole opening against a made-up phone. That phone records each request and what still runs, so
 * the tests can check the order of calls as well as the result. What is remembered lives in
 * `device`, which the tests share.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { device } from '../base/device.ts'
import { betterLens, CAM_KEY, pickRearCameraStream, type Lens } from './lens.ts'

const named = (label: string, facing?: Lens['facing']): Lens => ({ id: label, label, ...(facing && { facing }) })
/**
 * The label carries the number that `betterLens` sorts by, so `back(0)` wins over `back(2)`
 * wherever it stands in the list.
 */
const back = (number: number): Lens => named(`camera2 ${number}, facing back`, 'rear')
const [webcam, virtual, macro, wide] = [named('HD Webcam'), named('Virtual Camera'), named('Macro', 'rear'), named('Back Wide', 'rear')]

// The result may be the given lens itself, as in the infrared row: number 0 is passed over and 1
// remains. The caller compares ids before it switches.
it.each<[string, Lens[], Lens, string, Lens | undefined]>([
  ['a phone that lists its main lens in the middle', [back(2), back(0), back(1)], back(2), 'Android', back(0)],
  ['a phone that names its lenses oddly', [macro, wide], macro, 'Android', wide],
  ['a laptop with a virtual camera', [virtual, webcam], virtual, 'X11', webcam],
  ['an infrared lens with the lowest number', [named('camera2 0, facing back, infrared', 'rear'), back(1)], back(1), 'Android', back(1)],
  ['a lens that cannot focus near by', [macro, webcam, wide], macro, 'iPhone', wide],
  ['what the browser gave is good', [macro, wide], wide, 'iPhone', undefined],
])('the lens for a code, on %s', (_case, lenses, given, agent, wanted) => {
  expect(betterLens(lenses, given, agent)).toEqual(wanted)
})

describe('the camera that opens', () => {
  // A lens remembered by an earlier test would be opened first and change what is asked.
  beforeEach(() => device.remove(CAM_KEY))

  /** Opens any lens that is not in `broken`; `open` lists what runs. */
  function phone(lenses: Lens[], broken: Record<string, string[]> = {}) {
    const open: string[] = []
    const asked: string[] = []
    const getUserMedia = vi.fn(async ({ video }: { video: { deviceId?: { exact: string } } }) => {
      const id = video.deviceId?.exact ?? lenses[0]!.id
      asked.push(id)
      // Each fault is used up by one request, so a lens with a single entry opens at the second
      // try.
      const fault = broken[id]?.shift()
      if (fault) throw Object.assign(new Error(), { name: fault })
      if (open.length) throw new Error('two lenses at once')
      open.push(id)
      // Without a `facingMode` in the settings, the facing is read from the label.
      const track = { label: id, getSettings: () => ({ deviceId: id }), stop: () => open.splice(open.indexOf(id), 1) }
      return { getVideoTracks: () => [track], getTracks: () => [track] }
    })
    const enumerateDevices = async () => lenses.map(({ id, label }) => ({ kind: 'videoinput', deviceId: id, label }))
    return { open, asked, devices: { getUserMedia, enumerateDevices } as unknown as MediaDevices }
  }
  const main = back(0).id

  it('is the main one, tried again while it is busy, and remembered', async () => {
    const { open, asked, devices } = phone([back(2), back(0)], { [main]: ['NotReadableError'] })
    await pickRearCameraStream(devices, 'Android')
    // The first request names no lens and gets `back(2)`; it must be stopped before `main` is
    // tried, fails busy, and is tried again.
    expect([open, asked]).toEqual([[main], [back(2).id, main, main]])
    const next = phone([back(2), back(0)])
    await pickRearCameraStream(next.devices, 'Android')
    expect(next.asked).toEqual([main])
  })

  it('is none after a refusal, without a second question', async () => {
    device.set(CAM_KEY, JSON.stringify({ id: main, front: false }))
    const { asked, devices } = phone([back(2), back(0)], { [main]: ['NotAllowedError'] })
    expect([await pickRearCameraStream(devices, 'Android'), asked]).toEqual([undefined, [main]])
  })

  it('is looked for anew when the remembered one has another name today', async () => {
    device.set(CAM_KEY, JSON.stringify({ id: 'gone', front: false }))
    const { open, devices } = phone([back(0)], { gone: ['OverconstrainedError'] })
    await pickRearCameraStream(devices, 'Android')
    expect([open, JSON.parse(device.get(CAM_KEY)!)]).toEqual([[main], { id: main, front: false }])
  })
})
