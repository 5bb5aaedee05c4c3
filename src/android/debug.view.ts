/** The phone's own network engine, key store and watch, for whoever drives the client. Elsewhere there is nothing to look at. */
import { dec } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { shellOffers } from '../base/shell.ts'
import { inCall } from '../calls/index.ts'
import { lockBusy, panicBound } from '../lock/index.ts'
import { relays, type NativeTarget } from '../net/index.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { activeHeader, keys, keyStore, ksOf, unboundByFault } from '../vault/index.ts'
import { dev, devKsOn } from './device-secret.ts'
import { link, nativeTransport, NT } from './engine/link.ts'
import { nativeTargetOf, NativeSocket } from './engine/socket.ts'
import { phoneKeys, sealedBy } from './key-store.ts'
import { bgLockCfg, devLockOn, doc } from './lock.ts'
import { atStart } from './lost.ts'
import { nativeCfg, nativeGetCfg, nativeStatus } from './network/config.ts'
import { meant } from './password-wrap.ts'
import { devEnsure } from './upkeep.ts'
import { watchPush } from './watch.ts'

const FETCH_MS = 35_000

const isHeld = (secret: Uint8Array | null): boolean => !!secret?.some((byte) => byte)

function pictureCode(): { ks: unknown } | null {
  const stored = device.get('zelna_emoji')
  return stored ? { ks: (JSON.parse(stored) as { ks?: unknown }).ks ?? null } : null
}

export const open = {
  keysHeld: () => ({
    vault: isHeld(keys.vaultKey), dev: isHeld(keys.deviceSecret), account: !!state.account, loaded: run._stateLoaded,
    contacts: Object.keys(state.contacts).length, relocking: run.locking, devLock: devLockOn(),
  }),
  nativeOn: nativeTransport,
  nativeLink: () => link.figures,
  nativeRelays: () => relays.map((relay) => {
    const { url, ygg, idCh, anonCh } = relay
    const target = nativeTransport() ? nativeTargetOf(relay) : null
    return {
      url, native: !!target, ygg, kind: target?.kind ?? '', idR: idCh.ready(), anR: anonCh.ready(), via: idCh.ws?.via ?? '',
      idWs: idCh.ws?.readyState ?? -1,
    }
  }),
  znsStatus: nativeStatus,
}

export const driven = {
  nativeSock: ({ kind = 'ygg', path = '/', route = 'auto', ...target }: NativeTarget) =>
    (nativeTransport() ? new NativeSocket({ kind, path, route, ...target }, 'main') : null),
  znsCfg: () => nativeCfg ?? null,
  znsReq: (type: number, body?: string | Uint8Array, ms?: number) => link.request(type, body, ms),
  znsGetCfg: nativeGetCfg,
  async znsFetch(url: string) {
    const answer = await link.request(NT.FETCH, url, FETCH_MS)
    return answer.ok ? { ok: true, error: '', text: dec(answer.bytes) } : { ...answer, text: '' }
  },
  devState: () => ({
    shell: shellOffers('ZelnaVault.devOpen'), on: devKsOn(), label: keyStore.label?.() ?? (keys.deviceSecret ? 'IndexedDB' : '—'), st: dev.held,
  }),
  devEnsure: () => devEnsure(true),
  ksState: () => ({
    shell: shellOffers('ZelnaVault.ksMix') ? 'cap' : null, on: phoneKeys.on(), ks: ksOf(keys.vaultKey) ?? null, hdrKs: activeHeader()?.kdf?.ks ?? null,
    salt: keys.vaultSaltHex, disk: { cur: sealedBy[0] ?? null, prev: sealedBy[1] ?? null }, wrapTag: meant ?? '', fallback: unboundByFault.last,
    bootErr: atStart.trouble, relocking: run.locking, bglock: bgLockCfg(), wedged: run.saveWedged, emoji: pictureCode(), panicBound: !!panicBound(),
  }),
  /** The phone's lock waits as for a call. */
  callLiveForTest(on: boolean) {
    lockBusy('call', on || inCall())
    return on || inCall()
  },
  watchPush: (live: boolean) => watchPush(live, doc),
}
