/** From both stores into a sink, a frame at a time: whatever the account weighs, the page holds a few megabytes. */
import { u32le, u64le, wipeBytes } from '../../base/bytes.ts'
import { seal_local, sha256 } from '../../core/index.ts'
import { AROUND, bkChain0, bkChainStep, bkFrameKeys, bkHeader, bkRootKey, BK_TRAILER, TRAILER, TRAILER_FRAME } from './format.ts'
import { bkPack, type PackStats } from './pack.ts'

const BK_PAD_MAX = 4 * 1_048_576

export interface BackupSink {
  readonly tier: 'fsa' | 'sw' | 'blob'
  /** The bytes are the sink's from then on. */
  write(bytes: Uint8Array): Promise<void>
  /** Settles once the file is whole where it was to go; anything else raises. */
  close(): Promise<void>
  abort(): Promise<void>
}

/** Set by a cancel button, read between frames. */
export interface AbortFlag {
  on: boolean
}

export interface BackupWritten {
  size: number
  written: number
  frames: number
  records: number
  payloadBytes: number
  /** Something came between while it was written, and the rest did not fit into the stated length. */
  clamped: boolean
  skipped: number
  storesOk: boolean
}

/** False for anything less than the whole account. */
export const isComplete = (done: BackupWritten): boolean => !done.clamped && !done.skipped && done.storesOk

/** Wipes `backupKey`. What a sink raises is the caller's, and so is the sink's end then. */
export async function bkWrite(
  sink: BackupSink, man: PackStats, rec: string, backupKey: Uint8Array, salt: Uint8Array,
  { abort, onProgress }: { abort?: AbortFlag; onProgress?: (written: number, size: number) => void } = {},
): Promise<BackupWritten> {
  let chain: Uint8Array
  let frameKey: (at: number) => Uint8Array
  let header: ReturnType<typeof bkHeader>
  try {
    header = bkHeader(man, rec, salt)
    const hdrHash = sha256(header.bytes)
    frameKey = bkFrameKeys(await bkRootKey(backupKey, salt, hdrHash))
    chain = bkChain0(hdrHash)
  } finally {
    wipeBytes(backupKey)
  }
  const { size } = header
  const done = { size, written: 0, frames: 0, records: 0, payloadBytes: 0, clamped: false }
  const goOn = (): void => {
    if (abort?.on) throw new Error('bk-cancel')
  }
  const write = async (bytes: Uint8Array): Promise<void> => {
    done.written += bytes.length
    await sink.write(bytes)
  }
  const frame = (payload: Uint8Array): Uint8Array => {
    const sealed = seal_local(frameKey(done.frames), payload)
    const whole = new Uint8Array(4 + sealed.length)
    whole.set(u32le(sealed.length))
    whole.set(sealed, 4)
    return whole
  }

  goOn()
  await write(header.bytes)
  const packed = await bkPack({
    measured: man,
    async sink(payload, records) {
      goOn()
      if (done.written + AROUND + payload.length + TRAILER_FRAME > size) {
        done.clamped = true
        return false
      }
      const whole = frame(payload)
      chain = bkChainStep(chain, whole)
      done.frames++
      done.records += records
      done.payloadBytes += payload.length
      await write(whole)
      onProgress?.(done.written, size)
      return true
    },
  })
  goOn()
  // What was deleted meanwhile leaves a gap before the stated length.
  const pad = Math.min(BK_PAD_MAX, Math.max(0, size - done.written - TRAILER_FRAME))
  await write(frame(trailer(done, chain, pad)))
  await sink.close()
  return { ...done, skipped: packed.skipped, storesOk: packed.ok }
}

function trailer({ frames, records, payloadBytes }: Pick<BackupWritten, 'frames' | 'records' | 'payloadBytes'>, chain: Uint8Array, pad: number): Uint8Array {
  const payload = new Uint8Array(BK_TRAILER + pad)
  payload[0] = TRAILER
  payload.set(u32le(frames), 1)
  payload.set(u64le(records), 5)
  payload.set(u64le(payloadBytes), 13)
  payload.set(chain, 21)
  return payload
}
