/** The updater of the phone's shell, by frames of the same bridge that carries its network engine. */
import { dec, enc, gConcat, u32le } from '../base/bytes.ts'
import { plugUpdater, type NupNative } from '../updater/index.ts'
import { link, nativeTransport } from './engine/link.ts'

const NUP_UPD = { STATUS: 0x0c, OFFER: 0x0d, TABLE: 0x0e, PUT: 0x0f, FINISH: 0x10, INSTALL: 0x11, CLEAR: 0x12 } as const

async function nupAnd<T extends object>(type: number, body: Uint8Array = enc('')): Promise<T & { error?: string }> {
  const answer = await link.request(type, body)
  if (!answer.ok) return { error: answer.error || 'error' } as T & { error: string }
  try {
    const data: unknown = JSON.parse(dec(answer.bytes))
    return (typeof data === 'object' && data !== null ? data : {}) as T
  } catch {
    return { error: 'bad json' } as T & { error: string }
  }
}

const phoneUpdater: NupNative = {
  platform: 'android',
  status: () => nupAnd(NUP_UPD.STATUS),
  offer: (json, signature) => nupAnd(NUP_UPD.OFFER, gConcat(u32le(json.length), json, signature)),
  table: (bytes) => nupAnd(NUP_UPD.TABLE, bytes),
  chunk: (bytes, idx) => nupAnd(NUP_UPD.PUT, gConcat(u32le(idx), bytes)),
  finish: () => nupAnd(NUP_UPD.FINISH),
  install: () => nupAnd(NUP_UPD.INSTALL),
  clear: () => nupAnd(NUP_UPD.CLEAR),
}

export function useUpdater(): void {
  if (nativeTransport()) plugUpdater(phoneUpdater)
}
