/** What every connection may ask first, and what this relay does not offer. */
import { CAPABILITY, REFUSAL } from '../src/wire/index.ts'
import type { Handlers } from './handlers.ts'
import type { Release } from './releases/releases.ts'
import { refusal } from './refusal.ts'
import { LITTLE } from './shares.ts'

export interface About {
  version: { major: number; minor: number; patch: number }
  /** First 8 bytes of a digest over the program. */
  build: Uint8Array
  /** Of the installed clients, when the relay hands one out. */
  release?: Release | undefined
}

/** The same for as long as the process runs: clients bind what they may ask to what was said on their connection. */
const CAPABILITIES = CAPABILITY.fetchAck | CAPABILITY.readByPlace

export const reception = (about: About, names: () => bigint): Handlers<'Hello' | 'Version'> => ({
  Hello: {
    price: LITTLE,
    answer(request, client) {
      client.anonymous ||= request.anonymous
      return { kind: 'Ok' }
    },
  },
  Version: {
    price: LITTLE,
    answer: () => {
      const more = (about.release ? CAPABILITY.releases : 0n) | names()
      return { kind: 'Version', ...about, capabilities: CAPABILITIES | more }
    },
  },
})

/** What an older relay says to a request it has never heard of. Clients go elsewhere, or do without. */
export const unknown = refusal(REFUSAL.badRequest)

export const DECLINED: Handlers<'FetchMany'> = { FetchMany: { price: LITTLE, answer: () => unknown } }
