/**
 * Once this device has seen a signed release, the worker takes no page that is not signed, or signed earlier. Where the
 * browser cannot check such signatures, the page does it alone.
 */
import { b64dec, b64enc } from '../../base/base64.ts'
import { dec, unhex } from '../../base/bytes.ts'
import { MANIFEST_FILE, RELEASE_STATE, SHELL_CACHE, SIGNATURE_FILE } from './names.ts'

/** Set by the build, as for the page. */
declare const __PUBLISHER_KEYS__: { release?: string } | undefined
const releaseKey = typeof __PUBLISHER_KEYS__ === 'undefined' ? undefined : __PUBLISHER_KEYS__.release

export interface Verdict {
  allowed: boolean
  /** Once the release is here. */
  remember(): Promise<void>
}

/** `path`: the file's own name in a release. */
export async function mayReplace(page: Uint8Array, path = '/index.html'): Promise<Verdict> {
  const seen = await seenRelease()
  const signed = releaseKey ? await signedRelease(page, path, releaseKey).catch(() => undefined) : undefined
  return {
    allowed: !releaseKey || seen < 0 || (signed !== undefined && signed >= seen),
    async remember() {
      if (signed === undefined || signed <= seen) return
      const shell = await caches.open(SHELL_CACHE)
      await shell.put(RELEASE_STATE, new Response(JSON.stringify({ seq: signed }), { headers: { 'content-type': 'application/json' } }))
    },
  }
}

/** The number of the newest signed release that the worker took; -1 without one. Pages ask too. */
export async function seenRelease(): Promise<number> {
  try {
    // Opening a store makes it, and a page that only asks must leave none behind.
    if (!(await caches.has(SHELL_CACHE))) return -1
    const { seq } = (await (await (await caches.open(SHELL_CACHE)).match(RELEASE_STATE))!.json()) as { seq?: unknown }
    return typeof seq === 'number' && seq >= 0 ? seq : -1
  } catch {
    return -1
  }
}

/** The number of the release that this file is signed in; nothing when it is in none. */
async function signedRelease(page: Uint8Array, path: string, publisher: string): Promise<number | undefined> {
  const [manifest, signature] = await Promise.all([MANIFEST_FILE, SIGNATURE_FILE].map(async (file) => {
    const answer = await fetch(file, { cache: 'no-store' })
    if (!answer.ok) throw new Error(`HTTP ${answer.status} ${file}`)
    return new Uint8Array(await answer.arrayBuffer())
  })) as [Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>]
  const key = await crypto.subtle.importKey('raw', unhex(publisher) as Uint8Array<ArrayBuffer>, 'Ed25519', false, ['verify'])
  const mark = b64dec(dec(signature).trim()) as Uint8Array<ArrayBuffer>
  if (!(await crypto.subtle.verify('Ed25519', key, mark, manifest))) return undefined
  const { seq, assets } = JSON.parse(dec(manifest)) as { seq: number; assets: Record<string, string> }
  const digest = b64enc(new Uint8Array(await crypto.subtle.digest('SHA-384', page as Uint8Array<ArrayBuffer>)))
  return Number.isFinite(seq) && assets[path] === `sha384-${digest}` ? seq : undefined
}
