/**
 * Which of a phone's cameras can read a code. Browsers often offer one that cannot focus near by, and list them in an
 * order of their own; the one that worked last is remembered.
 */
import { device } from '../base/device.ts'
import { sleep } from '../base/time.ts'

export const CAM_KEY = 'zelna_cam_v2'
/** Lenses of fixed focus, and pictures that come from no lens. */
const CAM_BAD = /macro|depth|tof|tele|fisheye|mono|virtual|\b(?:bw|obs)\b/i

/** As large as a code needs, and as high as the sensor sees. */
const SIZE = { width: { ideal: 1440 }, height: { ideal: 1080 }, aspectRatio: { ideal: 4 / 3 } }
const REAR = { ...SIZE, facingMode: { ideal: 'environment' } }
const BUSY_MS = 400

export interface Lens {
  id: string
  label: string
  facing?: 'rear' | 'user'
}

function facingOf(modes: readonly string[] | undefined, label: string): Lens['facing'] {
  const [mode] = modes ?? []
  if (mode) return mode === 'environment' ? 'rear' : mode === 'user' ? 'user' : undefined
  if (/facing back/i.test(label)) return 'rear'
  return /facing front/i.test(label) ? 'user' : undefined
}

/** The one to open in place of what the browser gave; nothing when that one will do. */
export function betterLens(lenses: readonly Lens[], given: Lens, agent: string): Lens | undefined {
  const rear = lenses.filter(({ facing }) => facing === 'rear')
  // Android numbers its lenses, and the main one has the lowest number.
  const numbered = lenses.flatMap((lens) => {
    const number = /^camera2? (\d+), facing back/i.exec(lens.label)?.[1]
    return number && !/infrared|\bir\b/i.test(lens.label) ? [{ lens, number: Number(number) }] : []
  }).sort((a, b) => a.number - b.number)
  if (numbered[0]) return numbered[0].lens
  if (/android/i.test(agent) && rear.length > 1) return rear.at(-1)

  const usable = lenses.filter(({ label }) => !CAM_BAD.test(label))
  // A desktop's first real camera: the wish for size would prefer a virtual one.
  if (given.facing !== 'rear' && !rear.length) return usable[0]
  if (!CAM_BAD.test(given.label)) return undefined
  const clean = usable.filter(({ id, facing }) => id !== given.id && facing !== 'user')
  return clean.find(({ facing }) => facing === 'rear') ?? clean[0]
}

function lensOf(stream: MediaStream): Lens {
  const [track] = stream.getVideoTracks()
  const settings = track?.getSettings()
  const label = track?.label ?? ''
  return { id: settings?.deviceId ?? '', label, facing: facingOf(settings?.facingMode ? [settings.facingMode] : [], label) }
}

export const stopStream = (stream: MediaStream | null | undefined): void => stream?.getTracks().forEach((track) => track.stop())

interface Remembered {
  id: string
  front: boolean
}

function recall(): Remembered | undefined {
  try {
    const { id, front } = JSON.parse(device.get(CAM_KEY) ?? '{}') as Partial<Remembered>
    return id ? { id, front: !!front } : undefined
  } catch {
    return undefined
  }
}

function remember({ id, facing }: Lens): void {
  if (id) device.set(CAM_KEY, JSON.stringify({ id, front: facing === 'user' } satisfies Remembered))
}

type Devices = Pick<MediaDevices, 'getUserMedia' | 'enumerateDevices'>
const exactly = (id: string) => ({ video: { ...SIZE, deviceId: { exact: id } } })
const nameOf = (error: unknown): string => (error instanceof Error ? error.name : '')

/** `false`: the person refused, or the page may not ask; a second question would be no better. */
async function openRemembered(devices: Devices): Promise<MediaStream | false | undefined> {
  const last = recall()
  if (!last) return undefined
  try {
    const stream = await devices.getUserMedia(exactly(last.id))
    const lens = lensOf(stream)
    if ((lens.facing !== 'user' || last.front) && !CAM_BAD.test(lens.label)) return stream
    stopStream(stream)
    device.remove(CAM_KEY)
  } catch (error) {
    if (['NotAllowedError', 'SecurityError'].includes(nameOf(error))) return false
    // Some systems name their lenses anew each time. One that is only busy keeps its place.
    if (['NotFoundError', 'OverconstrainedError', 'AbortError'].includes(nameOf(error))) device.remove(CAM_KEY)
  }
  return undefined
}

async function listLenses(devices: Devices): Promise<Lens[]> {
  const found = await devices.enumerateDevices().catch(() => [])
  return found.filter(({ kind, deviceId }) => kind === 'videoinput' && deviceId).map((input) => {
    const modes = (input as Partial<InputDeviceInfo>).getCapabilities?.().facingMode
    return { id: input.deviceId, label: input.label, facing: facingOf(modes, input.label) }
  })
}

/** Nothing when there is none, or none is allowed. */
export async function pickRearCameraStream(
  devices: Devices = navigator.mediaDevices, agent = navigator.userAgent,
): Promise<MediaStream | undefined> {
  device.remove('zelna_cam_main') // What older versions remembered.
  const again = await openRemembered(devices)
  if (again !== undefined) return again || undefined

  const open = (): Promise<MediaStream | undefined> => devices.getUserMedia({ video: REAR }).catch(() => undefined)
  const prime = await open()
  if (!prime) return undefined
  const given = lensOf(prime)
  const wanted = betterLens(await listLenses(devices), given, agent)
  if (!wanted || wanted.id === given.id) {
    // A last resort is used, and forgotten.
    if (CAM_BAD.test(given.label)) device.remove(CAM_KEY)
    else remember(given)
    return prime
  }

  // Phones open one lens at a time.
  stopStream(prime)
  for (const last of [false, true]) {
    try {
      const stream = await devices.getUserMedia(exactly(wanted.id))
      remember({ ...lensOf(stream), facing: lensOf(stream).facing ?? wanted.facing })
      return stream
    } catch (error) {
      if (nameOf(error) !== 'NotReadableError' || last) break
      await sleep(BUSY_MS)
    }
  }
  return open()
}

export async function applyContinuousAF(stream: MediaStream): Promise<void> {
  const [track] = stream.getVideoTracks()
  const modes = (track?.getCapabilities?.() as { focusMode?: string[] } | undefined)?.focusMode
  if (!modes?.includes('continuous')) return
  await track!.applyConstraints({ advanced: [{ focusMode: 'continuous' } as MediaTrackConstraintSet] }).catch(() => {})
}
