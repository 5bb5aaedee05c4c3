/**
 * The updater that a shell carries. It believes nobody: a release counts by the publisher's signature, its table by the release,
 * a chunk by its table. What lies in its folder is looked at anew with each start, so it may be killed at any moment.
 */
import { createPublicKey, verify, type KeyObject } from 'node:crypto'
import { closeSync, existsSync, mkdirSync, openSync, readFileSync, readSync, renameSync, rmSync, statfsSync, writeFileSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { CLIENT_VERSION } from '../src/base/version.ts'
import { sha256, type Build, type Manifest } from './publish.ts'

type Verdict = { error: string; need?: number }

/** What a test makes of the machine. */
export interface Machine {
  free(): number
  write: typeof writeSync
}

const parts = (version: string): number[] => version.split('.').map((part) => parseInt(part, 10) || 0)
function isNewer(one: string, other: string): boolean {
  const [a, b] = [parts(one), parts(other)]
  const at = a.findIndex((part, i) => part !== (b[i] ?? 0))
  return at >= 0 && a[at]! > (b[at] ?? 0)
}

export class Updater {
  /** Facts of the network, as the system tells them. */
  facts: { metered?: boolean; dataSaver?: boolean; powerSave?: boolean } = { metered: false }
  /** The person, asked before the client ends. */
  confirm: () => boolean = () => true
  /** Ends the client and starts the one that was installed. */
  relaunch: (version: string) => unknown = () => {}
  readonly machine: Machine
  /** Everything that was offered and refused, by its code. */
  readonly refused: string[] = []
  #install: { state: string; msg?: string } = { state: 'idle' }
  #ready = false
  #have: boolean[] = []
  readonly #publisher: KeyObject | undefined

  /** `publisher`: 64 hex digits. Without them nothing is ever installed. */
  constructor(private readonly home: string, private readonly system: 'windows' | 'android', publisher = '') {
    mkdirSync(home, { recursive: true })
    this.machine = { write: writeSync, free: () => { const { bavail, bsize } = statfsSync(home); return bavail * bsize } }
    if (publisher) this.#publisher = createPublicKey({ key: Buffer.from(`302a300506032b6570032100${publisher}`, 'hex'), format: 'der', type: 'spki' })
    this.#look()
  }

  get installed(): string {
    return this.#read('installed')?.toString() ?? CLIENT_VERSION
  }

  status() {
    const json = this.#read('manifest')
    const manifest = this.#manifest
    const { withdrawn, ...words } = manifest ?? {}
    return {
      name: this.installed, install: this.#install, ...this.facts,
      floor: json && manifest ? { epoch: manifest.epoch, seq: manifest.seq, id: idOf(json) } : null,
      ...(manifest && { manifest: { ...words, outdated: this.#isOutdated(manifest), ...(withdrawn && { verdict: 'held' }) } }),
      ...(this.#build && { job: this.#progress() }),
    }
  }

  offer(json: Buffer, signature: Buffer): object {
    const verdict = this.#judge(json, signature)
    if ('error' in verdict) {
      this.refused.push(verdict.error)
      // This word is kept as well, or whoever still has the release could hand it out again.
      if (verdict.error === 'held' && !this.#read('manifest')?.equals(json)) {
        this.#put('manifest', json)
        this.clear()
      }
      return verdict
    }
    if (!this.#read('manifest')?.equals(json)) {
      // A file that both releases name goes on where it stands.
      if (this.#build?.file !== verdict[this.system]!.file) this.clear()
      this.#put('manifest', json)
      this.#look()
    }
    return { ...verdict, ...this.#progress(), id: idOf(json), outdated: this.#isOutdated(verdict) }
  }

  table(bytes: Buffer): object {
    const build = this.#build
    if (!build) return { error: 'no-job' }
    if (sha256(bytes).toString('hex') !== build.table || bytes.length !== 32 * Math.ceil(build.size / build.chunk)) return { error: 'bad-table' }
    this.#put('table', bytes)
    this.#look()
    return this.#progress()
  }

  chunk(bytes: Buffer, at: number): object {
    const build = this.#build
    const table = this.#read('table')
    if (!build || !table) return { error: 'no-table' }
    if (!sha256(bytes).equals(table.subarray(at * 32, at * 32 + 32))) return { error: 'bad-chunk' }
    const file = openSync(this.#at('release'), existsSync(this.#at('release')) ? 'r+' : 'w+')
    try {
      if (this.machine.write(file, bytes, 0, bytes.length, at * build.chunk) !== bytes.length) return { error: 'io' }
    } catch {
      return { error: 'io' }
    } finally {
      closeSync(file)
    }
    this.#have[at] = true
    return this.#progress()
  }

  finish(): object {
    const build = this.#build
    if (!build) return { error: 'no-job' }
    if (!this.#have.length || this.#have.includes(false)) return { error: 'incomplete' }
    if (sha256(this.#read('release')!).toString('hex') !== build.file) {
      this.#look()
      return { error: 'hash' }
    }
    this.#ready = true
    return { version: this.#manifest!.version, file: build.file, size: build.size }
  }

  install(): object {
    if (!this.#ready || !('version' in this.finish())) return { error: 'not-ready' }
    if (!this.confirm()) return { error: 'cancelled' }
    const { version } = this.#manifest!
    this.#put('installed', Buffer.from(version))
    this.clear()
    this.#install = { state: 'ok' }
    setTimeout(() => void this.relaunch(version))
    return {}
  }

  /** The word of the publisher stays: nothing older is taken after it. */
  clear(): object {
    this.#ready = false
    for (const name of ['table', 'release']) rmSync(this.#at(name), { force: true })
    this.#look()
    return {}
  }

  wipe(): object {
    for (const name of ['manifest', 'table', 'release']) rmSync(this.#at(name), { force: true })
    this.#look()
    return {}
  }

  #judge(json: Buffer, signature: Buffer): Manifest | Verdict {
    if (!this.#publisher || !verify(null, json, this.#publisher, signature)) return { error: 'sig' }
    let manifest: Manifest
    try {
      manifest = JSON.parse(json.toString()) as Manifest
      if (![manifest.epoch, manifest.seq].every(Number.isSafeInteger) || typeof manifest.version !== 'string') return { error: 'schema' }
    } catch {
      return { error: 'schema' }
    }
    const known = this.#manifest
    if (known && !this.#read('manifest')!.equals(json)) {
      const rank = manifest.epoch - known.epoch || manifest.seq - known.seq
      if (rank <= 0) return { error: rank ? 'older' : 'conflict' }
    }
    if (manifest.withdrawn) return { error: 'held' }
    const build = manifest[this.system]
    if (!build) return { error: 'nomatch' }
    if (!isNewer(manifest.version, this.installed)) return { error: 'notnewer' }
    const missing = build.size - this.#have.filter(Boolean).length * build.chunk - this.machine.free()
    return missing > 0 ? { error: 'space', need: missing } : manifest
  }

  #isOutdated = ({ least }: Manifest): boolean => !!least && isNewer(least, this.installed)

  get #manifest(): Manifest | undefined {
    const json = this.#read('manifest')
    return json && (JSON.parse(json.toString()) as Manifest)
  }

  /** What is being fetched: nothing once it is installed. */
  get #build(): Build | undefined {
    const manifest = this.#manifest
    return manifest && !manifest.withdrawn && isNewer(manifest.version, this.installed) ? manifest[this.system] : undefined
  }

  #progress() {
    const { file, table, size, chunk } = this.#build!
    const total = Math.ceil(size / chunk)
    const have = Buffer.alloc((total + 7) >> 3)
    for (let at = 0; at < total; at++) if (this.#have[at]) have[at >> 3]! |= 1 << (at & 7)
    return {
      state: this.#ready ? 'ready' : this.#have.length ? 'download' : 'table', version: this.#manifest!.version, file, table, size, chunk, total,
      nchunks: total, have: have.toString('base64'), got: this.#have.filter(Boolean).length,
    }
  }

  /** Which chunks are sound. */
  #look(): void {
    const table = this.#read('table')
    const build = this.#build
    this.#have = []
    if (!build || !table || sha256(table).toString('hex') !== build.table) return
    const file = existsSync(this.#at('release')) ? openSync(this.#at('release'), 'r') : undefined
    const chunk = Buffer.alloc(build.chunk)
    this.#have = Array.from({ length: table.length / 32 }, (_, at) => {
      const length = file === undefined ? 0 : readSync(file, chunk, 0, Math.min(build.chunk, build.size - at * build.chunk), at * build.chunk)
      return length > 0 && sha256(chunk.subarray(0, length)).equals(table.subarray(at * 32, at * 32 + 32))
    })
    if (file !== undefined) closeSync(file)
  }

  #at = (name: string): string => join(this.home, name)
  #read = (name: string): Buffer | undefined => (existsSync(this.#at(name)) ? readFileSync(this.#at(name)) : undefined)
  #put(name: string, bytes: Uint8Array): void {
    writeFileSync(this.#at(`${name}.new`), bytes)
    renameSync(this.#at(`${name}.new`), this.#at(name))
  }
}

const idOf = (json: Uint8Array): string => sha256(json).subarray(0, 16).toString('hex')
