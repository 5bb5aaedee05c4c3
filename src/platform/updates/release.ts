/**
 * The page's own look at the signed release: are the files that run here those that the publisher signed? It only warns, and
 * only a device that has once seen a signed release misses one.
 */
import { b64dec, b64enc } from '../../base/base64.ts'
import { device } from '../../base/device.ts'
import { RELEASE_SIGN_PUB, verify_release_manifest, type ReleaseManifest } from '../../core/index.ts'
import { seenRelease } from '../worker/gate.ts'
import { MANIFEST_FILE, SIGNATURE_FILE } from '../worker/names.ts'

const REL_SEEN_KEY = 'zelna_rel_seen'
/** A server is given the list and its signature one after the other, and a single request can fail by itself. */
export const REL_RECHECK_MS = 5000

export type Loss = 'missing' | 'empty' | 'bad-sig' | 'rollback'
export type Finding =
  /** Nothing to say: all is well, or there is no way to know. */
  | { kind: 'quiet' }
  | { kind: 'lost'; why: Loss }
  | { kind: 'mismatch'; paths: string[] }

/** The newest signed release that this page has seen; -1 without one. */
export function relSeenSeq(): number {
  const stored = device.get(REL_SEEN_KEY)
  const seq = stored === null ? -1 : Number(stored)
  return Number.isFinite(seq) && seq >= 0 ? seq : -1
}

export interface Signed {
  manifest: Uint8Array
  signature: string
}
/** As the server has them now; nothing when it lacks one of both. */
export async function fetchSigned(): Promise<Signed | undefined> {
  const [manifest, signature] = await Promise.all([MANIFEST_FILE, SIGNATURE_FILE].map((path) => fetch(path, { cache: 'no-store' })))
  if (!manifest!.ok || !signature!.ok) return undefined
  return { manifest: new Uint8Array(await manifest!.arrayBuffer()), signature: (await signature!.text()).trim() }
}

/** `loaded`: path and digest of every file that the browser was made to compare. */
export async function checkRelease(loaded: ReadonlyMap<string, string>, publisher = RELEASE_SIGN_PUB): Promise<Finding> {
  const quiet: Finding = { kind: 'quiet' }
  // A build that nobody signs.
  if (!publisher.some(Boolean) || !/^https?:$/.test(location.protocol)) return quiet
  const local = relSeenSeq()
  const seen = Math.max(local, await seenRelease())
  const lost = (why: Loss): Finding => (seen < 0 ? quiet : { kind: 'lost', why })

  let signed: Signed | undefined
  try {
    signed = await fetchSigned()
  } catch {
    return quiet
  }
  if (!signed) return lost('missing')
  if (!signed.manifest.length || !signed.signature) return lost('empty')
  let release: ReleaseManifest
  try {
    release = verify_release_manifest(publisher, signed.manifest, b64dec(signed.signature))
  } catch {
    return lost('bad-sig')
  }
  if (release.seq < seen) return lost('rollback')
  if (release.seq > local) device.set(REL_SEEN_KEY, String(release.seq))

  const paths = [...loaded].filter(([path, digest]) => release.assets[path] !== undefined && release.assets[path] !== digest).map(([path]) => path)
  const signedPage = release.assets['/index.html']
  if (signedPage && ((await rootDigest()) ?? signedPage) !== signedPage) paths.unshift('/index.html')
  return paths.length ? { kind: 'mismatch', paths } : quiet
}

/** Nothing when the server gives no page now: then nothing is compared. */
async function rootDigest(): Promise<string | undefined> {
  try {
    const answer = await fetch('/', { cache: 'no-store' })
    if (!answer.ok) return undefined
    return `sha384-${b64enc(new Uint8Array(await crypto.subtle.digest('SHA-384', await answer.arrayBuffer())))}`
  } catch {
    return undefined
  }
}
