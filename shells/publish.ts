/** A release of the installed clients, as their publisher makes it: a folder for relays to hand out. */
import { createHash, sign } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export interface Release {
  epoch?: number
  seq: number
  version: string
  /** Clients below it are outdated. */
  least?: string
  urgency?: number
  rollout_h?: number
  notes?: Record<string, string>
  /** Called back: clients keep what they have. */
  withdrawn?: boolean
}
export interface Build {
  file: string
  table: string
  size: number
  chunk: number
}
export type Manifest = Required<Pick<Release, 'epoch' | 'seq' | 'version'>> & Release & { windows?: Build; android?: Build }

const CHUNK = 65_000
export const sha256 = (bytes: Uint8Array): Buffer => createHash('sha256').update(bytes).digest()

/** The digest of each chunk, one behind the other. */
function tableOf(file: Uint8Array, chunk: number): Buffer {
  return Buffer.concat(Array.from({ length: Math.ceil(file.length / chunk) }, (_, at) => sha256(file.subarray(at * chunk, (at + 1) * chunk))))
}

/** `key`: the publisher's secret one, as text. */
export function publish(folder: string, key: string, release: Release, builds: { windows?: Uint8Array; android?: Uint8Array }, chunk = CHUNK): Manifest {
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  const manifest: Manifest = { epoch: 1, ...release }
  for (const [system, file] of Object.entries(builds) as ['windows' | 'android', Uint8Array][]) {
    const table = tableOf(file, chunk)
    writeFileSync(join(folder, `${system}.client`), file)
    writeFileSync(join(folder, `${system}.table`), table)
    manifest[system] = { file: sha256(file).toString('hex'), table: sha256(table).toString('hex'), size: file.length, chunk }
  }
  const json = Buffer.from(JSON.stringify(manifest))
  writeFileSync(join(folder, 'native.json'), json)
  writeFileSync(join(folder, 'native.sig'), sign(null, json, key))
  return manifest
}
