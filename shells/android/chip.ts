/**
 * The phone's hardware key store: keys that compute inside and never come out. It lies apart from the files of the shell, so
 * a copy of those opens nothing. What phones do to such keys can be brought about by hand.
 */
import { createCipheriv, createDecipheriv, createHmac, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { Refusal } from '../bridge.ts'

export type Kind = 'vault' | 'panic' | 'dev' | 'net'
export type Level = 'strongbox' | 'tee' | 'sw'

interface Key {
  kind: Kind
  secret: string
  lvl: Level
  /** Usable only while the phone is unlocked; gone with the screen lock on older systems. */
  udr: boolean
}
export interface Made {
  id: string
  kcv: string
  lvl: Level
}

export class Chip {
  /** The screen is locked, and keys that ask for an unlocked phone rest. */
  locked = false
  /** The phone has a screen lock at all. */
  screenLock = true
  /** Gives no usable answer, as chips do after an update or under load. */
  busy = false
  hasStrongBox = true
  sdk = 35
  readonly #keys: Map<string, Key>

  constructor(private readonly file: string) {
    this.#keys = new Map(existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as [string, Key][]) : [])
  }

  create(kind: Kind, { udr = false, lvl = this.hasStrongBox ? 'strongbox' : 'tee' }: Partial<Pick<Key, 'udr' | 'lvl'>> = {}): Made {
    this.#answer()
    const id = `${kind}.${randomBytes(8).toString('hex')}`
    this.#keys.set(id, { kind, secret: randomBytes(32).toString('hex'), lvl, udr })
    this.#keep()
    return { id, kcv: this.#check(id), lvl }
  }

  /** "ok", or why this key can't be used now. */
  state(id: string, kcv?: string): 'ok' | 'locked' | 'busy' | 'absent' | 'mismatch' {
    if (this.busy) return 'busy'
    const key = this.#keys.get(id)
    if (!key) return 'absent'
    if (kcv !== undefined && kcv !== this.#check(id)) return 'mismatch'
    return key.udr && this.locked ? 'locked' : 'ok'
  }

  mac(id: string, input: Uint8Array): Buffer {
    return createHmac('sha256', this.#usable(id)).update(input).digest()
  }

  seal(id: string, secret: Uint8Array): string {
    const iv = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', this.#usable(id), iv)
    return Buffer.concat([iv, cipher.update(secret), cipher.final(), cipher.getAuthTag()]).toString('base64')
  }

  /** Nothing when it isn't sealed under this key, or damaged. */
  open(id: string, sealed: string): Buffer | undefined {
    const bytes = Buffer.from(sealed, 'base64')
    const way = createDecipheriv('aes-256-gcm', this.#usable(id), bytes.subarray(0, 12))
    try {
      way.setAuthTag(bytes.subarray(-16))
      return Buffer.concat([way.update(bytes.subarray(12, -16)), way.final()])
    } catch {
      return undefined
    }
  }

  of(id: string): { lvl: Level; udr: boolean } | undefined {
    return this.#keys.get(id)
  }

  drop(lost: (id: string, kind: Kind) => boolean): void {
    for (const [id, { kind }] of this.#keys) if (lost(id, kind)) this.#keys.delete(id)
    this.#keep()
  }

  /** The owner takes the screen lock away: older systems delete every key that relied on it. */
  removeScreenLock(): void {
    this.screenLock = this.locked = false
    if (this.sdk < 35) this.drop((id) => this.#keys.get(id)!.udr)
  }

  #answer(): void {
    if (this.busy) throw new Refusal('busy')
  }

  #usable(id: string): Buffer {
    const state = this.state(id)
    if (state !== 'ok') throw new Refusal(state)
    return Buffer.from(this.#keys.get(id)!.secret, 'hex')
  }

  #check(id: string): string {
    return createHmac('sha256', Buffer.from(this.#keys.get(id)!.secret, 'hex')).update('key check').digest('hex').slice(0, 16)
  }

  #keep(): void {
    writeFileSync(`${this.file}.new`, JSON.stringify([...this.#keys]), { mode: 0o600 })
    renameSync(`${this.file}.new`, this.file)
  }
}
