/**
 * A signed release: a list of every file with its digest, under a key that only the operator holds. Whoever takes over the
 * server can then change the page for nobody who has used it before.
 */
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto'
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { hex } from '../src/base/bytes.ts'
import { CLIENT_VERSION } from '../src/base/version.ts'
import type { Checkpoint } from '../src/registry/index.ts'
import { Plain } from './setting.ts'

const FILES = ['release.json', 'release.sig']

/** The text of the key file that RELEASE_KEY names. */
export function releaseKey(environment: NodeJS.ProcessEnv = process.env): string | undefined {
  const file = environment.RELEASE_KEY
  if (!file) return undefined
  try {
    const text = readFileSync(file, 'utf8')
    if (createPrivateKey(text).asymmetricKeyType === 'ed25519') return text
  } catch {
    // As below.
  }
  throw new Plain(`RELEASE_KEY=${file} is no release key. Make one: openssl genpkey -algorithm ed25519 -out ${file}`)
}

/** 64 hex digits. */
export function publicHalf(key: string): string {
  return createPublicKey(key).export({ type: 'spki', format: 'der' }).subarray(-32).toString('hex')
}

/** Last of all: a file that changes afterwards is one that was tampered with. */
export function signRelease(folder: string, key: string, checkpoint?: Checkpoint): void {
  for (const name of FILES) rmSync(join(folder, name), { force: true })
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => statSync(join(folder, name)).isFile()).sort()
  const digest = (name: string) => `sha384-${createHash('sha384').update(readFileSync(join(folder, name))).digest('base64')}`
  const manifest = JSON.stringify({
    v: 1,
    // Grows by itself: devices that saw a release refuse every earlier one.
    seq: Math.floor(Date.now() / 1000),
    product: CLIENT_VERSION,
    created: new Date().toISOString(),
    algo: 'ed25519',
    hash: 'sha384',
    // For pages that are older than any signer of the registry of names stays in office.
    ...(checkpoint && { ckpt: { point: hex(checkpoint.point), header: hex(checkpoint.header), table: hex(checkpoint.table) } }),
    assets: Object.fromEntries(names.map((name) => [`/${name.replaceAll('\\', '/')}`, digest(name)])),
  }, null, 1)
  writeFileSync(join(folder, 'release.json'), manifest)
  writeFileSync(join(folder, 'release.sig'), sign(null, Buffer.from(manifest), key).toString('base64'))
}
