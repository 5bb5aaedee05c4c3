/** Settings of the phone's network engine, over its bridge. No call fails: each gives an answer or a word on why there is none. */
import { dec } from '../../base/bytes.ts'
import { link, NT, type Result } from '../engine/link.ts'

export type ProxyType = 'none' | 'socks5' | 'http' | 'https' | 'vless'
export type PolicyMode = 'standard' | 'strict' | 'any'

/** What the engine tells of its settings: never a login, a password or an id. */
export interface View {
  mode?: PolicyMode
  yggEnabled?: boolean
  /** Only engines that can tell. */
  yggOnly?: boolean
  proxy?: { type?: ProxyType; host?: string; port?: number; sni?: string; transport?: string; path?: string; auth?: boolean; userSet?: boolean }
  dns?: { mode?: string; providers?: string[]; doq?: boolean }
  secretSet?: boolean
  persisted?: boolean
}
export type Answer<T> = { ok: true; data: T } | { ok: false; error: string }

/** In memory alone. */
export let nativeCfg: View | undefined

async function nativeReqJson<T>(type: number, body = '', ms?: number): Promise<Answer<T>> {
  const result: Result = await link.request(type, body, ms)
  if (!result.ok) return result
  try {
    return { ok: true, data: JSON.parse(dec(result.bytes)) as T }
  } catch {
    return { ok: false, error: 'bad json' }
  }
}

async function keepView(asked: Promise<Answer<View>>): Promise<Answer<View>> {
  const answer = await asked
  if (answer.ok) nativeCfg = answer.data
  return answer
}

export const nativeGetCfg = (): Promise<Answer<View>> => keepView(nativeReqJson(NT.GETCFG))
/** Members that are left out stay as they are. */
export const nativeSetCfg = (config: object): Promise<Answer<View>> => keepView(nativeReqJson(NT.SETCFG, JSON.stringify(config)))
/** The one way in which a password leaves the page. It replaces the one in use when a save is accepted, not before. */
export const nativeSetSecret = (secret: string): Promise<Answer<unknown>> => nativeReqJson(NT.CONFIG_SECRET, secret)
export const nativeProbe = (request: object): Promise<Answer<Probe>> => nativeReqJson(NT.PROBE, JSON.stringify(request))
export const nativeStatus = (): Promise<Answer<Status>> => nativeReqJson(NT.STATUS)

export interface Probe {
  ok?: boolean
  ms?: number
  via?: number
  stage?: string
  errClass?: number
}
/** Counters and flags; no host, address or key. */
export interface Status {
  mode?: PolicyMode
  proxyType?: string
  /** Absent while nothing has tried it. */
  proxyUp?: boolean
  yggEnabled?: boolean
  engine?: {
    ygg?: { up?: boolean; peers?: number }
    streams?: { ygg?: number; direct?: number; proxy?: number }
    dns?: {
      mode?: string
      providers?: { id: string; ok?: number; fail?: number; lastMs?: number }[]
      lastSource?: string
      doqBuilt?: boolean
      doq_compiled?: boolean
      dohParallel?: boolean
      doh_won?: number
    }
  }
  err?: number
  lastErrClass?: number
  diag?: boolean
  eph?: object
}
