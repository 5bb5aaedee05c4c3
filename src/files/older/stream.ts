/**
 * A large file goes through a channel made for it alone. The peer hears of it once every piece lies on the relays. The channel's
 * secret lives in memory only: what was interrupted begins anew in another one, so no place is ever sealed twice.
 */
import { hex } from '../../base/bytes.ts'
import { now } from '../../base/time.ts'
import { feed_blob_chunk_size, feed_create, file_blob_seal_chunk, file_max_blob_chunks } from '../../core/index.ts'
import { withSendLock } from '../../messaging/index.ts'
import { depositResilient, fileFast } from '../../net/index.ts'
import { randFid } from '../frames.ts'
import { DECOUPLED, progress, sendHead, type Leaving } from './pieces.ts'

const DEPTH_MAX = 3
const SLOW_MS = 3000
const FAST_MS = 1500

export async function sendStream(file: Leaving): Promise<boolean> {
  const { key, m, bytes, meta, isThere } = file
  const size = feed_blob_chunk_size()
  const total = Math.max(1, Math.ceil(bytes.size / size))
  if (total > file_max_blob_chunks()) return false
  const channel = feed_create('f')
  const blobKey = crypto.getRandomValues(new Uint8Array(32))
  let { secret } = channel
  let start = 0
  let landed = 0
  const uploader = new Uploader()
  try {
    for (let index = 0; index < total; index++) {
      const chunk = new Uint8Array(await bytes.slice(index * size, (index + 1) * size).arrayBuffer())
      const sealed = file_blob_seal_chunk(secret, blobKey, chunk)
      const { request } = sealed
      secret = sealed.secret
      if (!index) start = sealed.index
      sealed.free()
      if (!isThere() || !(await uploader.push(request, () => progress(m, ++landed, total)))) return false
    }
    if (!(await uploader.drain())) return false
    const loc = { id: hex(channel.feedId), pub: hex(channel.feedSignPub), key: hex(blobKey), ref: `${start}:${total}:${bytes.size}` }
    const sent = await withSendLock(key, async () => isThere() && sendHead({ ...file, meta: { ...meta, loc } }, DECOUPLED, 0, randFid()))
    // Should the copy here be lost one day, it can be fetched again.
    if (sent) m.loc = loc
    return sent
  } finally {
    uploader.stop()
    channel.free()
  }
}

/**
 * Lays sealed pieces while the next ones are sealed: a few at once where the person chose speed, else one after the other at the
 * pace of everything else, where nobody can tell a file from a text.
 */
class Uploader {
  private readonly flying = new Set<Promise<boolean>>()
  private failed = false
  private depth = 2

  /** False once a piece could not be laid. */
  async push(request: Uint8Array, landed: () => void): Promise<boolean> {
    while (!this.failed && this.flying.size >= (fileFast() ? this.depth : 1)) await Promise.race(this.flying)
    if (this.failed) return false
    const one = this.lay(request, landed).finally(() => this.flying.delete(one))
    this.flying.add(one)
    return fileFast() || one
  }

  async drain(): Promise<boolean> {
    await Promise.all(this.flying)
    return !this.failed
  }

  stop(): void {
    this.failed = true
  }

  private async lay(request: Uint8Array, landed: () => void): Promise<boolean> {
    const begun = now()
    const taken = await depositResilient('anonCh', request, undefined, () => this.failed).catch(() => false)
    if (!taken) this.failed = true
    if (this.failed) return taken
    const took = now() - begun
    if (took > SLOW_MS) this.depth = 1
    else if (took < FAST_MS) this.depth = Math.min(DEPTH_MAX, this.depth + 1)
    landed()
    return true
  }
}
