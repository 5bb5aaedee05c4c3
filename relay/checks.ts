import { ed25519Verify } from '../src/core/index.ts'
import { signedPart, type Response } from '../src/wire/index.ts'
import { refusal } from './refusal.ts'

type Signed = Parameters<typeof signedPart>[0] & { signature?: Uint8Array | undefined }

/**
 * Why a request is refused that `signer` must have signed; nothing when he did. `relayKey` is this relay's public key:
 * what is signed for another relay means nothing here. A handler that calls this has the price of a `CHECK`.
 */
export function unsigned(request: Signed, signer: Uint8Array, relayKey: Uint8Array): Response | undefined {
  const statement = signedPart(request, relayKey)
  const holds = ed25519Verify(signer, request.signature ?? new Uint8Array(0), statement)
  statement.fill(0)
  return holds ? undefined : refusal('signature does not fit')
}
