/**
 * Who somebody is at a small site: a secret of their own for each site and each registration of its domain. Whether they sign in
 * by themselves is remembered without the site's name.
 */
import { hex, HEX32, unhex } from '../../base/bytes.ts'
import { randomBytes } from '../../core/index.ts'
import { siteKey, siteSecret, siteTag } from '../../registry/index.ts'
import { keepPin, pins } from '../found/pins.ts'
import { keepField, namesRecord } from '../record.ts'
import type { Signing } from './window.ts'

type Hex = string

const MOST_SITES = 4096
const MOST_WINDOWS = 64

interface Consent {
  /** 1: signs in by itself. */
  a: 0 | 1
  /** The registration that this was said of. */
  t: Hex
  /** Which account on that site. */
  n: number
}
interface Window {
  site: Hex
  tag: Hex
  account: number
  name: string
}
export type SignIn = { on: false } | { on: boolean; s: Hex }

const consents = (): Readonly<Record<Hex, Consent>> => (namesRecord().siteLogin ?? {}) as Record<Hex, Consent>

/** Made where there is none. It travels with the account and is never sent anywhere. */
function readSecret(): Uint8Array | undefined {
  const { siteMaster } = namesRecord()
  if (siteMaster !== undefined) return HEX32.test(siteMaster) ? unhex(siteMaster) : undefined
  const made = randomBytes(32)
  return keepField('siteMaster', hex(made)) ? made : undefined
}

function keep(site: Hex, consent: Consent | undefined): boolean {
  const { [site]: known, ...others } = consents()
  if (!known && Object.keys(others).length >= MOST_SITES) return false
  return keepField('siteLogin', consent ? { ...others, [site]: consent } : others)
}

const isKept = (name: string): boolean => !!pins()[name]?.bm

export class Logins {
  /** By the host of each. */
  readonly #windows = new Map<string, Window>()

  canSignIn = (): boolean => {
    const secret = readSecret()
    secret?.fill(0)
    return !!secret
  }

  /** `name` without what stands in front of its domain. `line`: the registration that was just proven. */
  signIn(host: string, name: string, line: Hex | undefined, wanted: boolean | 'saved', { panel }: Signing): SignIn {
    const secret = readSecret()
    if (!secret) return { on: false }
    try {
      const site = siteKey(secret, host)
      const consent = consents()[site]
      const account = consent?.n ?? 0
      const tag = line ? siteTag(secret, host, unhex(line)) : ''
      this.#windows.delete(host)
      this.#windows.set(host, { site, tag, account, name })
      if (this.#windows.size > MOST_WINDOWS) this.#windows.delete(this.#windows.keys().next().value!)
      if (!line) return { on: false }
      const isSaved = consent?.a === 1 && consent.t === tag
      // Without a panel nobody could see that they sign in, nor end it.
      const on = wanted === true || (wanted === 'saved' && isSaved && panel)
      if (wanted === true && !isSaved && panel && isKept(name)) keep(site, { a: 1, t: tag, n: account })
      const own = siteSecret(secret, host, unhex(line), account)
      const s = hex(own)
      own.fill(0)
      return { on, s }
    } finally {
      secret.fill(0)
    }
  }

  /** The tick in the window. Nothing is remembered of a site that is not. */
  tick(host: string, on: boolean): boolean {
    const open = this.#windows.get(host)
    if (!open) return false
    const { site, tag, account, name } = open
    if (on) return !!tag && isKept(name) && keep(site, { a: 1, t: tag, n: account })
    return keep(site, account ? { a: 0, t: '', n: account } : undefined)
  }

  remember(host: string, on: boolean): void {
    const open = this.#windows.get(host)
    const pin = open && pins()[open.name]
    if (!open || !pin) return
    const { bm: _bm, ...others } = pin
    keepPin(open.name, on ? { ...pin, bm: true } : others)
    if (!on) this.tick(host, false)
  }

  end(): void {
    this.#windows.clear()
  }
}
