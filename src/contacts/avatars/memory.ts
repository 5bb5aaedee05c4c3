/**
 * What the exchange remembers. Never saved: the record on the disk must not tell who asked for the own picture or who was given
 * it. After a reload every budget begins anew.
 */
import { now, span } from '../../base/time.ts'
import { conversationGone, recordReplaced } from '../../state/news.ts'
import type { Hex, PeerKey } from '../../state/types.ts'

/** Asking for one version of somebody's picture. */
export interface Asking {
  tag: Hex
  tries: number
  at: number
  timer?: ReturnType<typeof setTimeout> | undefined
}
/** A picture on its way in. */
export interface Arriving {
  tag: Hex
  parts: (Uint8Array | undefined)[]
  got: number
  at: number
}
/** Answers to one contact for one version. */
export interface Served {
  n: number
  at: number
  last: number
}
export interface Answer {
  key: PeerKey
  tag: Hex
  due: number
  defer: number
}

export const exchange = {
  /** The version that each contact's newest presence named. */
  _avAdv: new Map<PeerKey, Hex>(),
  _avReq: new Map<PeerKey, Asking>(),
  /** The last request to a contact, for any version. */
  _avLastReq: new Map<PeerKey, number>(),
  _avRx: new Map<PeerKey, Arriving>(),
  _avBucket: new Map<PeerKey, { tokens: number; at: number }>(),
  /** By `servedKey`. */
  _avServed: new Map<string, Served>(),
  _avSendQ: [] as Answer[],
  /** A script has no time for the waits that hide what belongs to what. */
  isHurried: false,
}
/** `rxDrop`: frames and pictures that broke a rule. Their sender hears nothing. */
export const avStats = { req: 0, served: 0, rxDone: 0, rxDrop: 0 }

/** How long a request lets pieces in, and how long these have to come together. */
export const AV_RX_TTL = 300_000

export const avReqLive = (asking: Asking | undefined, tag: Hex): boolean =>
  asking?.tag === tag && now() - asking.at < AV_RX_TTL

export function avReqForget(key: PeerKey): void {
  clearTimeout(exchange._avReq.get(key)?.timer)
  exchange._avReq.delete(key)
}

export const servedKey = (key: PeerKey, tag: Hex): string => `${key}/${tag}`

export function avServedForget(key: PeerKey): void {
  for (const entry of exchange._avServed.keys()) if (entry.startsWith(`${key}/`)) exchange._avServed.delete(entry)
}

/** An answer that did not go whole doesn't count. */
export function avServedRefund({ key, tag }: Answer): void {
  const served = exchange._avServed.get(servedKey(key, tag))
  if (served && served.n > 0) served.n--
}

/** Of one contact: after a block, and when they are deleted. */
export function avForget(key: PeerKey): void {
  avReqForget(key)
  avServedForget(key)
  for (const part of [exchange._avAdv, exchange._avLastReq, exchange._avRx, exchange._avBucket]) part.delete(key)
  exchange._avSendQ = exchange._avSendQ.filter((answer) => answer.key !== key)
}
conversationGone.on(avForget)

/** The own picture is another one, or none: what was asked for the old one is moot. */
export function forgetAnswers(): void {
  exchange._avSendQ = []
  exchange._avServed.clear()
}

recordReplaced.on(({ identityChanged }) => {
  if (!identityChanged) return
  for (const key of new Set([...exchange._avReq.keys(), ...exchange._avAdv.keys()])) avForget(key)
  forgetAnswers()
})

const HURRY_MS = 30
/** A request or an answer right at its cause would betray when a chat was opened. */
export const avDelay = (lo: number, hi: number): number => (exchange.isHurried ? HURRY_MS : span(lo + Math.floor(Math.random() * (hi - lo))))
