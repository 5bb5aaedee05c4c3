/** Documents of the publisher: the backup relay list and the release manifest. Only their signatures make them true. */
const unbuilt = (): never => {
  throw new Error('not built yet')
}

/** Signs releases. The service worker and the client hold the same value. */
export const RELEASE_SIGN_PUB = new Uint8Array(32)

export interface RelayList {
  version: number
  issued_at: number
  relays: { addr: string; key: string }[]
}
export interface ReleaseManifest {
  v: number
  seq: number
  /** "x.y.z" */
  product: string
  created: string | number
  algo: string
  hash: string
  /** Path to "sha384-" and the base64 digest of the file. */
  assets: Record<string, string>
  ckpt?: { point: string; header: string; table: string }
}

export function verify_relay_list(_artifact: Uint8Array): RelayList {
  return unbuilt()
}
export function verify_release_manifest(_signPub: Uint8Array, _json: Uint8Array, _signature: Uint8Array): ReleaseManifest {
  return unbuilt()
}
