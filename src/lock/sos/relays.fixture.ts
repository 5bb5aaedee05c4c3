/** Relays for calls for help, without a network. */
import { gConcat, hex } from '../../base/bytes.ts'
import { acceptNoise, randomBytes, x25519Public, type NoiseChannel } from '../../core/index.ts'
import { plugWorld, type RelaySocket } from '../../net/index.ts'
import { encodeResponse, type Response } from '../../wire/index.ts'

/** Relays that answer the alert after so many milliseconds, or never. `earlier`: so long after that the one that was sealed earlier. */
export function relays(answers: Record<string, { after: number; say: Response; earlier?: number } | null | 'away'>) {
  const heard: string[] = []
  const secret = randomBytes(32)
  const publicKey = x25519Public(secret)
  const line = (name: string) => `ws://${name}:1?key=${hex(publicKey)}`
  const road: Parameters<typeof plugWorld>[0] = {
    webSocket(address) {
      const name = new URL(address).hostname
      const answer = answers[name]!
      let channel: NoiseChannel | undefined
      const socket = { readyState: 1, close() {} } as unknown as RelaySocket
      const reply = (data: Uint8Array) => socket.onmessage?.({ data: data.slice().buffer })
      socket.send = (bytes) => {
        if (!channel) {
          const greeted = acceptNoise({ secret, publicKey }, bytes)
          channel = greeted.channel
          return void queueMicrotask(() => reply(greeted.answer))
        }
        const asked = channel.decrypt(bytes)
        heard.push(`${name} ${hex(asked)}`)
        if (!answer || answer === 'away') return
        const wait = asked[0] === 1 ? 0 : answer.earlier ?? 0
        setTimeout(() => reply(channel!.encrypt(gConcat(asked.subarray(0, 4), encodeResponse(answer.say)))), answer.after + wait)
      }
      if (answer !== 'away') queueMicrotask(() => socket.onopen?.(undefined as never))
      return socket
    },
  }
  plugWorld(road)
  return { heard, specs: Object.keys(answers).map(line).join('\n'), road }
}
