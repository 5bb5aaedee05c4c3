import { ed25519Verify } from '../src/core/index.ts'
import { REFUSAL, signedPart, type Response } from '../src/wire/index.ts'
import type { Budget } from './budget.ts'
import type { Client } from './client.ts'
import { refusal } from './refusal.ts'

type Signed = Parameters<typeof signedPart>[0] & { signature?: Uint8Array | undefined }

/** Signature checks: the one thing that costs a relay much more than it costs to ask for. */
export class Checks {
  /** `relayKey` is the relay's public key: what is signed for another relay means nothing here. */
  constructor(private readonly relayKey: Uint8Array, private readonly budget: Budget) {}

  /** Uses up one check; false when this client's address or the relay has none left for now. */
  take(client: Client): boolean {
    return client.share.takes('signature check') && this.budget.take()
  }

  /** Why a request is refused that `signer` must have signed; nothing when he did. */
  refuse(request: Signed, signer: Uint8Array, client: Client): Response | undefined {
    if (!this.take(client)) return refusal(REFUSAL.busy)
    const statement = signedPart(request, this.relayKey)
    const holds = ed25519Verify(signer, request.signature ?? new Uint8Array(0), statement)
    statement.fill(0)
    return holds ? undefined : refusal('signature does not fit')
  }
}
