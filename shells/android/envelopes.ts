/**
 * The shell's own sealed store. Its data key lies open to whoever has the phone until the account gets a password, and from
 * then on under what the page makes of that password: neither the password nor a key of the account ever comes here.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { Methods } from '../bridge.ts'

type Kept = { open: string } | { sealed: string }

export class Envelopes {
  #dataKey: Buffer | undefined

  constructor(private readonly file: string) {
    if (!this.#kept) this.#keep({ open: randomBytes(32).toString('base64') })
    this.#openFreely()
  }

  get #kept(): Kept | undefined {
    return existsSync(this.file) ? (JSON.parse(readFileSync(this.file, 'utf8')) as Kept) : undefined
  }
  #keep(kept: Kept): void {
    writeFileSync(this.file, JSON.stringify(kept), { mode: 0o600 })
  }
  #openFreely(): void {
    const kept = this.#kept
    this.#dataKey = kept && 'open' in kept ? Buffer.from(kept.open, 'base64') : undefined
  }

  /** Silent while the store is locked: there is nothing to wrap. */
  #wrap(kek: string): void {
    if (!this.#dataKey) return
    const iv = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', Buffer.from(kek, 'base64'), iv)
    this.#keep({ sealed: Buffer.concat([iv, cipher.update(this.#dataKey), cipher.final(), cipher.getAuthTag()]).toString('base64') })
  }

  readonly methods: Methods = {
    'ZelnaYgg.storeReady': () => !!this.#dataKey,
    'ZelnaYgg.unlockNative': ({ kek }: { kek: string }) => {
      const kept = this.#kept
      if (!kept || 'open' in kept) {
        this.#wrap(kek)
        return true
      }
      const bytes = Buffer.from(kept.sealed, 'base64')
      const way = createDecipheriv('aes-256-gcm', Buffer.from(kek, 'base64'), bytes.subarray(0, 12))
      try {
        way.setAuthTag(bytes.subarray(-16))
        this.#dataKey = Buffer.concat([way.update(bytes.subarray(12, -16)), way.final()])
        return true
      } catch {
        return false
      }
    },
    'ZelnaYgg.rewrapWithPassword': ({ kek }: { kek: string }) => this.#wrap(kek),
    'ZelnaYgg.clearPasswordWrap': () => {
      if (this.#dataKey) this.#keep({ open: this.#dataKey.toString('base64') })
    },
    'ZelnaYgg.wipeNative': () => {
      this.#keep({ open: randomBytes(32).toString('base64') })
      this.#openFreely()
    },
    'ZelnaYgg.lockNative': () => this.#openFreely(),
  }
}
