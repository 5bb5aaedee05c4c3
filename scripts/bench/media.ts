/** What it costs to clean a long video before it is sent: `npm run bench media`. */
import { createReadStream, createWriteStream, mkdtempSync, openAsBlob, openSync, rmSync, writeSync, closeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { stripVideoMeta } from '../../src/media/index.ts'
import { avc1, box, ftyp, full, MEDIA, MESSAGE, SLICE, track, u32 } from '../../src/media/strip/videos.fixture.ts'
import { heading, row, seconds } from './table.ts'

/**
 * Writes a video of 1 GiB to a temporary folder and handles it three times: cleaned without the
 * check, cleaned with the default settings, and plainly copied as the yardstick. Each pass goes
 * through `watched`, which returns its time and how far memory grew. The rows are printed after
 * all three, and the folder is removed even if one fails.
 */
const GIB = 2 ** 30
const PICTURE = 128 * 1024
const PICTURES = GIB / PICTURE

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const path = join(home, 'long.mp4')
// The function is hoisted, but it uses the constants above, so the call has to come after them.
writeVideo()

/** What memory holds beyond what it did, at its fullest. */
async function watched(work: () => Promise<unknown>): Promise<{ ms: number; mib: number }> {
  // Present only if Node was started with `--expose-gc`; otherwise nothing happens.
  globalThis.gc?.()
  const held = (): number => process.memoryUsage().rss
  const before = held()
  let most = before
  const watch = setInterval(() => { most = Math.max(most, held()) }, 5)
  const start = performance.now()
  await work()
  const ms = performance.now() - start
  clearInterval(watch)
  // The timer fires only when the event loop is free, so memory is read once more at the end.
  return { ms, mib: (Math.max(most, held()) - before) / 2 ** 20 }
}

try {
  const file = await openAsBlob(path)
  let read = 0
  // Passes for the file, but its slices count their bytes when `arrayBuffer` is called. A slice
  // that is cut and never read adds nothing.
  const counted = Object.assign(Object.create(file) as Blob, {
    slice: (from: number, to: number, type?: string) => {
      const piece = file.slice(from, to, type)
      return Object.assign(piece, {
        arrayBuffer: () => {
          read += piece.size
          // Goes to the prototype's method, because `piece.arrayBuffer()` would call this
          // replacement again without end.
          return Blob.prototype.arrayBuffer.call(piece)
        },
      })
    },
  })
  // `size` is a getter without a setter on `Blob`, so `Object.assign` could not have set it above.
  Object.defineProperty(counted, 'size', { value: file.size })
  const strip = await watched(async () => {
    const result = await stripVideoMeta(counted, { verify: false })
    if (!result.ok || !result.changed) throw new Error('the video was not cleaned')
  })
  const proven = await watched(async () => {
    const result = await stripVideoMeta(file)
    if (!result.ok) throw new Error(result.err)
  })
  const copy = await watched(() => pipeline(createReadStream(path), createWriteStream(join(home, 'copy.mp4'))))

  heading(`A video of 1 GB with ${PICTURES} pictures, each with a message of the camera`)
  row('cleaned', seconds(strip.ms), `${seconds(copy.ms)} for a plain copy`)
  row('bytes read for that', `${(read / GIB).toFixed(2)} GB`, 'of 1 GB')
  row('cleaned, and read again to prove it', seconds(proven.ms))
  row('memory beyond that of an idle process', `${Math.max(strip.mib, proven.mib).toFixed(0)} MB`, `${copy.mib.toFixed(0)} MB for the copy`)
} finally {
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}

function writeVideo(): void {
  // What is left for the filler, so that each picture takes exactly 128 KiB and the offsets below
  // hold.
  const rest = PICTURE - MESSAGE.length - SLICE.length
  const filler = Buffer.alloc(rest, 0x55)
  // The length counts only what follows its own four bytes.
  filler.writeUInt32BE(rest - 4)
  filler[4] = 0x65
  const picture = Buffer.concat([MESSAGE, SLICE, filler])
  const fd = openSync(path, 'w')
  // 8 bytes of header and the media data.
  const media = Buffer.concat([u32(8 + GIB), Buffer.from('mdat')])
  writeSync(fd, Buffer.concat([ftyp(), media]))
  // The same buffer is written 8192 times, so the gigabyte is never held in memory.
  for (let i = 0; i < PICTURES; i++) writeSync(fd, picture)
  // Each picture is a chunk of its own: the third starts at `MEDIA` + 262,144. `MEDIA` has to
  // match the length of what was written before the first picture.
  const chunks = Array.from({ length: PICTURES }, (_, i) => MEDIA + i * PICTURE)
  const entry = avc1()
  writeSync(fd, box(
    'moov', full('mvhd', u32(1), u32(1), u32(1000), u32(1000), Buffer.alloc(80)),
    track({ id: 1, handler: 'vide', entry, chunks, sizes: chunks.map(() => PICTURE) }),
  ))
  closeSync(fd)
}
