/** On Linux: records a moving picture in each format, and takes the first that really plays back. */
import { device } from '../../base/device.ts'
import { sleep } from '../../base/time.ts'
import { el, make } from '../../kit/index.view.ts'
import { VN_MIMES, VN_PROBE_KEY, vnProbed } from './formats.ts'
import { recKindChanged } from './kind.ts'

const SIDE = 640
const MARK = 96
const PAINT_MS = 33
const RECORD_MS = 1500
const SLICE_MS = 250
const LATE_MS = 3000
const PLAY_MS = 10_000

/** Every picture differs from the last: some codecs give nothing for a still one. */
function moving(): { stream: MediaStream; end(): void } {
  const canvas = Object.assign(make('canvas'), { width: SIDE, height: SIDE })
  const pen = canvas.getContext('2d')!
  let n = 0
  const paint = (): void => {
    pen.fillStyle = n % 2 ? '#06f' : '#f60'
    pen.fillRect(0, 0, SIDE, SIDE)
    pen.fillStyle = '#fff'
    pen.fillRect((n * 23) % SIDE, (n * 41) % SIDE, MARK, MARK)
    n++
  }
  paint()
  const timer = setInterval(paint, PAINT_MS)
  const stream = canvas.captureStream(30)
  return {
    stream,
    end() {
      clearInterval(timer)
      for (const track of stream.getTracks()) track.stop()
    },
  }
}

async function recorded(stream: MediaStream, mimeType: string, ms: number): Promise<Blob | undefined> {
  const pieces: Blob[] = []
  let recorder: MediaRecorder
  try {
    recorder = new MediaRecorder(stream, { mimeType, videoBitsPerSecond: 600_000 })
    recorder.addEventListener('dataavailable', ({ data }) => void (data.size && pieces.push(data)))
    const over = new Promise<boolean>((done) => {
      recorder.addEventListener('stop', () => setTimeout(done, 0, true))
      recorder.addEventListener('error', () => done(false))
    })
    recorder.start(SLICE_MS)
    await sleep(ms)
    if (recorder.state !== 'inactive') recorder.stop()
    if (!(await Promise.race([over, sleep(LATE_MS).then(() => false)]))) return undefined
  } catch {
    return undefined
  }
  return pieces.length ? new Blob(pieces, { type: mimeType.split(';')[0]! }) : undefined
}

/** 0 where no picture comes. */
async function widthOf(film: Blob): Promise<number> {
  const player = Object.assign(make('video'), { muted: true, preload: 'auto', src: URL.createObjectURL(film) })
  const known = new Promise<void>((done) => (player.onloadedmetadata = player.onerror = () => done()))
  await Promise.race([known, sleep(PLAY_MS)])
  const { videoWidth, src } = player
  player.removeAttribute('src')
  player.load()
  URL.revokeObjectURL(src)
  return videoWidth
}

/** "" when none works. */
async function vnProbeMime(types: readonly string[], ms: number, log: string[]): Promise<string> {
  if (typeof MediaRecorder !== 'function') return ''
  const { stream, end } = moving()
  try {
    for (const type of types) {
      const film = await recorded(stream, type, ms)
      const width = film ? await widthOf(film) : 0
      log.push(`${type}:${film?.size ?? 0}b/${width}px`)
      if (width > 0) return type
    }
    return ''
  } finally {
    end()
  }
}

function remembered(): string | undefined {
  try {
    const { v, ua, mime } = JSON.parse(device.get(VN_PROBE_KEY) ?? '') as { v?: unknown; ua?: unknown; mime?: unknown }
    return v === 1 && ua === navigator.userAgent ? VN_MIMES.find((type) => type === mime) : undefined
  } catch {
    return undefined
  }
}

export async function vnLinProbe(): Promise<void> {
  let mime = remembered()
  if (!mime) {
    const log: string[] = []
    mime = await vnProbeMime(VN_MIMES, RECORD_MS, log)
    console.info(`[vnprobe] ${mime || 'none'} ← ${log.join(' ')} | ${navigator.userAgent}`)
    if (mime) device.set(VN_PROBE_KEY, JSON.stringify({ v: 1, ua: navigator.userAgent, mime }))
    else device.remove(VN_PROBE_KEY)
  }
  vnProbed(mime)
  el('linMediaHint')?.toggleAttribute('hidden', !!mime)
  recKindChanged.emit()
}
