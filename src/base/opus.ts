/** A thin hand on the compiled Opus codec: 16-bit samples of one channel in, packets out, and back. */

export const OPUS_RATE = 48_000
/** A packet holds at most 120 ms. */
const PACKET_SAMPLES = 5760
const PACKET_BYTES = 8192

/** The library's own numbers. */
const APPLICATION_AUDIO = 2049
const SET_BITRATE = 4002
const SET_COMPLEXITY = 4010
const GET_LOOKAHEAD = 4027

interface OpusCode {
  memory: WebAssembly.Memory
  malloc(size: number): number
  free(at: number): void
  opus_encoder_get_size(channels: number): number
  opus_encoder_init(at: number, rate: number, channels: number, application: number): number
  opus_encoder_ctl_set(at: number, what: number, value: number): number
  opus_encoder_ctl_get(at: number, what: number): number
  opus_encode(at: number, samples: number, count: number, packet: number, most: number): number
  opus_decoder_get_size(channels: number): number
  opus_decoder_init(at: number, rate: number, channels: number): number
  opus_decode(at: number, packet: number, length: number, samples: number, most: number, fec: number): number
}

export interface Encoder {
  /** Samples that a player leaves out at the start: the codec needs them to warm up. */
  readonly lead: number
  encode(samples: Int16Array): Uint8Array
  free(): void
}
export interface Decoder {
  decode(packet: Uint8Array): Int16Array
  /** So many samples in place of a packet that is lost: from what the next one carries of it, or from what was heard before. */
  conceal(samples: number, next?: Uint8Array): Int16Array
  free(): void
}
export interface Opus {
  encoder(bitrate: number, complexity: number): Encoder
  decoder(): Decoder
}

const nothing = (): void => {}

export async function startOpus(code: WebAssembly.Module): Promise<Opus> {
  const instance = await WebAssembly.instantiate(code, {
    wasi_snapshot_preview1: { fd_seek: nothing, fd_write: nothing, fd_close: nothing, proc_exit: nothing },
    env: { emscripten_notify_memory_growth: nothing },
  })
  const opus = instance.exports as unknown as OpusCode
  const samplesAt = opus.malloc(PACKET_SAMPLES * 2)
  const packetAt = opus.malloc(PACKET_BYTES)
  // Anew for every call: the memory moves when it grows.
  const samplesHere = (count: number): Int16Array => new Int16Array(opus.memory.buffer, samplesAt, count)
  const packetHere = (length: number): Uint8Array => new Uint8Array(opus.memory.buffer, packetAt, length)

  return {
    encoder(bitrate, complexity) {
      const at = opus.malloc(opus.opus_encoder_get_size(1))
      sound(opus.opus_encoder_init(at, OPUS_RATE, 1, APPLICATION_AUDIO))
      sound(opus.opus_encoder_ctl_set(at, SET_BITRATE, bitrate))
      sound(opus.opus_encoder_ctl_set(at, SET_COMPLEXITY, complexity))
      return {
        lead: opus.opus_encoder_ctl_get(at, GET_LOOKAHEAD),
        encode(samples) {
          samplesHere(samples.length).set(samples)
          return packetHere(sound(opus.opus_encode(at, samplesAt, samples.length, packetAt, PACKET_BYTES))).slice()
        },
        free: () => opus.free(at),
      }
    },
    decoder() {
      const at = opus.malloc(opus.opus_decoder_get_size(1))
      sound(opus.opus_decoder_init(at, OPUS_RATE, 1))
      const read = (packet: Uint8Array, most: number, fec: 0 | 1): Int16Array => {
        if (packet.length > PACKET_BYTES) throw new RangeError('opus: a packet is too long')
        packetHere(packet.length).set(packet)
        return samplesHere(sound(opus.opus_decode(at, packetAt, packet.length, samplesAt, most, fec))).slice()
      }
      return {
        decode: (packet) => read(packet, PACKET_SAMPLES, 0),
        conceal: (samples, next) => {
          const most = Math.min(samples, PACKET_SAMPLES)
          return next ? read(next, most, 1) : samplesHere(sound(opus.opus_decode(at, 0, 0, samplesAt, most, 0))).slice()
        },
        free: () => opus.free(at),
      }
    },
  }
}

function sound(result: number): number {
  if (result < 0) throw new Error(`opus: error ${result}`)
  return result
}
