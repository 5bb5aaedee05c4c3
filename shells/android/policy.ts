/**
 * What the phone's network engine was told: which ways out it may take, and the proxy with its login. A typed secret is a
 * candidate until a save is accepted, so trying a new proxy never breaks the one that works. It rests under a key of the chip.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import type { Upstream } from '../network/dial.ts'
import type { Chip } from './chip.ts'

type ProxyType = 'none' | 'socks5' | 'http' | 'https' | 'vless'
export interface ProxyRecord {
  type: ProxyType
  host?: string
  port?: number
  sni?: string
  auth?: boolean
  /** Absent: the login that is held stays. */
  user?: string
  transport?: string
  path?: string
}
interface Config {
  mode: 'standard' | 'strict' | 'any'
  yggEnabled: boolean
  yggOnly: boolean
  dns: { mode: string; providers: string[]; doq: boolean }
  proxy: ProxyRecord
}
export type Wish = Partial<Config> & { confirmUnverified?: boolean }

const FRESH: Config = {
  mode: 'standard', yggEnabled: true, yggOnly: false,
  dns: { mode: 'auto', providers: ['cloudflare', 'google', 'quad9', 'adguard'], doq: false }, proxy: { type: 'none' },
}
const PROBE_HOLDS_MS = 600_000
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

const nameOf = ({ type, host = '', port }: ProxyRecord): string => `${type}|${host.toLowerCase()}|${port}`

export class EnginePolicy {
  #config = FRESH
  #secret = ''
  /** Of the proxy that it was first used for, and of no other. */
  #candidate: { secret: string; for?: string } | undefined
  #probed = { name: '', at: 0 }
  /** The disk took the last change. */
  #persisted = true

  constructor(private readonly file: string, private readonly chip: Chip) {
    if (!existsSync(file)) return
    const { id, sealed, config } = JSON.parse(readFileSync(file, 'utf8')) as { id?: string; sealed?: string; config: Config }
    this.#config = config
    if (id && sealed && chip.state(id) === 'ok') {
      const held = JSON.parse(String(chip.open(id, sealed) ?? '{}')) as { user?: string; secret?: string }
      this.#secret = held.secret ?? ''
      if (held.user !== undefined) this.#config = { ...config, proxy: { ...config.proxy, user: held.user } }
    }
  }

  get config(): Readonly<Config> {
    return this.#config
  }

  /** Names, passwords and ids of the proxy stay here. */
  get view(): object {
    const { proxy: { user, ...proxy }, ...rest } = this.#config
    return {
      ...rest, proxy: proxy.type === 'none' ? proxy : { ...proxy, userSet: !!user }, secretSet: this.#secret !== '', persisted: this.#persisted,
    }
  }

  try(secret: string): void {
    this.#candidate = { secret }
  }

  /** Raises the word that the page turns into a sentence, and keeps everything as it was. */
  set({ confirmUnverified = false, ...wish }: Wish): void {
    const next: Config = { ...this.#config, ...wish }
    const { proxy } = next
    if (wish.proxy) {
      this.#check(proxy)
      const secret = this.#secretFor(proxy)
      if (next.mode === 'strict' && proxy.type !== 'none' && !confirmUnverified && !this.#isProbed(proxy)) throw new Error('unverified')
      next.proxy = { ...proxy, ...(proxy.type !== 'none' && { user: this.#userFor(proxy) }) }
      this.#secret = proxy.auth ? secret : ''
      this.#candidate = undefined
    }
    this.#config = next
    this.#keep()
  }

  /** What a connection goes through; nothing when there is no proxy. */
  upstream(proxy = this.#config.proxy, secret = this.#secret): Upstream | undefined {
    const { type, host = '', port = 0, sni, auth } = proxy
    if (type === 'none') return undefined
    if (type === 'vless') throw new Error('engine: no vless here')
    return { type, host, port, ...(sni && { sni }), ...(auth && { user: this.#userFor(proxy), password: secret }) }
  }

  /** The same for a proxy that is only tried. */
  candidate(proxy: ProxyRecord): Upstream | undefined {
    this.#check(proxy)
    return this.upstream(proxy, this.#secretFor(proxy))
  }

  reached(proxy: ProxyRecord): void {
    this.#probed = { name: nameOf(proxy), at: Date.now() }
  }

  /** A mode may be chosen later than its proxy was tried. */
  #isProbed(proxy: ProxyRecord): boolean {
    return this.#probed.name === nameOf(proxy) && Date.now() - this.#probed.at < PROBE_HOLDS_MS
  }

  #secretFor(proxy: ProxyRecord): string {
    const name = nameOf(proxy)
    if (this.#candidate && (this.#candidate.for ??= name) === name) return this.#candidate.secret
    // An id of one kind of proxy is no password of another.
    return (proxy.type === 'vless') === (this.#config.proxy.type === 'vless') ? this.#secret : ''
  }

  #userFor({ auth, user }: ProxyRecord): string {
    return auth ? user ?? this.#config.proxy.user ?? '' : ''
  }

  #check(proxy: ProxyRecord): void {
    if (proxy.type === 'none') return
    if (!['socks5', 'http', 'https', 'vless'].includes(proxy.type)) throw new Error('invalid: type')
    if (!proxy.host || !/^[\w.:-]+$/.test(proxy.host)) throw new Error('invalid: host')
    if (!Number.isInteger(proxy.port) || proxy.port! < 1 || proxy.port! > 65535) throw new Error('invalid: port')
    if (proxy.type === 'vless' && !UUID.test(this.#secretFor(proxy))) throw new Error('invalid: uuid')
  }

  #keep(): void {
    const { proxy: { user, ...proxy }, ...rest } = this.#config
    try {
      const { id } = user || this.#secret ? this.chip.create('net') : { id: undefined }
      const sealed = id && this.chip.seal(id, Buffer.from(JSON.stringify({ user, secret: this.#secret })))
      writeFileSync(`${this.file}.new`, JSON.stringify({ id, sealed, config: { ...rest, proxy } }), { mode: 0o600 })
      renameSync(`${this.file}.new`, this.file)
      this.chip.drop((old, kind) => kind === 'net' && old !== id)
      this.#persisted = true
    } catch {
      this.#persisted = false
    }
  }
}
