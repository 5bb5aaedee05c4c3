/** The emergency password and its call for help, the picture code and wipes, for whoever drives the client. */
import { hex, unhex } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { orders } from '../base/faults.ts'
import { messageOf } from '../base/errors.ts'
import { readCard } from '../contacts/index.ts'
import { open_local, seal_local } from '../core/index.ts'
import type { RelaySpec } from '../net/index.ts'
import type { Hex } from '../state/types.ts'
import { keys, wipeReload } from '../vault/index.ts'
import { hasPanic, isPanicPassword, setPanicPassword } from './panic.ts'
import { emojiRec } from './pictures/record.ts'
import { ports } from './ports.ts'
import { lockNow } from './relock.ts'
import { sosSaveUser } from './sos/bake.ts'
import { panicDeposit } from './sos/deposit.ts'
import { sosPlan, type SosPlan } from './sos/plan.ts'
import { alertsOf, loadSos, opensAlert, SOS, sosNetBind, sosRun, storeSos, type Sos } from './sos/record.ts'
import { refreshSos, retries } from './sos/refresh.ts'
import { sosView } from './sos/stands.ts'
import { wipeLocalData } from './wipe.ts'

const held = (): Sos | null => loadSos({ soft: true })
const urls = (list: readonly RelaySpec[]): string[] => list.map(({ url }) => url)
const shown = ({ mode, bypass, ygg, classic, lent }: SosPlan) => ({ mode, bypass, ygg: urls(ygg), classic: urls(classic), lent: urls(lent) })
/** As a record that is sealed now would bind them. */
const planNow = (specs?: string): SosPlan => sosPlan(sosNetBind(specs === undefined ? {} : { specs }))

/** Whether the address opens without the account's own key. */
function opensWithDeviceAlone(): boolean | null {
  const { deviceSecret } = keys
  let m: Hex | undefined
  try {
    m = (JSON.parse(device.get(SOS) ?? '') as { m?: Hex }).m
  } catch {
    return null
  }
  try {
    JSON.parse(new TextDecoder().decode(open_local(deviceSecret!, open_local(deviceSecret!, unhex(m!)))))
    return true
  } catch {
    return false
  }
}

/** As clients did before alerts went into queues: relays drop such a one. */
function bakeOld(address: string, text: string) {
  let card
  try {
    card = readCard(address)
  } catch {
    return { err: 'bad addr' }
  }
  if (!card) return { err: 'bad addr' }
  if (card.q) return { err: 'need a SHORT address' }
  const alert = `04${'00'.repeat(96)}`
  const sealed = (key: Uint8Array, value: object | Uint8Array): Uint8Array =>
    seal_local(key, value instanceof Uint8Array ? value : new TextEncoder().encode(JSON.stringify(value)))
  const a = sealed(keys.deviceSecret!, { alert, at: Date.now() })
  const m = sealed(keys.vaultKey!, sealed(keys.deviceSecret!, { addr: address, msg: text, sign: card.key }))
  device.put(SOS, JSON.stringify({ a: hex(a), m: hex(m) }))
  return { ok: true, op: 4 }
}

export const driven = {
  // The emergency password
  async panicSet(password: string) {
    await setPanicPassword(password)
    return hasPanic()
  },
  panicIs: isPanicPassword,
  panicHas: hasPanic,
  async panicScrub() {
    await ports.engine.scrub()
    return window.name
  },

  // The call for help
  sosBake: sosSaveUser,
  sosStoreForTest: ({ alert, addr, msg, sign, metaErr }: Sos) => storeSos({ alert, addr, msg, sign, metaErr }),
  sosSetAddrRaw(addr: string) {
    const record = held()
    return !!record && storeSos({ ...record, addr })
  },
  sosLegacyBake: (address: string, text: string) => {
    try {
      return bakeOld(address, text)
    } catch (error) {
      return { err: messageOf(error) }
    }
  },
  sosHas: () => !!held(),
  sosView() {
    const record = held()
    return record ? { addr: record.addr ?? '', msg: record.msg ?? '', hasAlert: !!record.alert, metaErr: !!record.metaErr } : null
  },
  sosAlertOp() {
    const alert = held()?.alert
    return alert ? parseInt(alert.slice(0, 2), 16) : null
  },
  sosProbe() {
    const alertDev = keys.deviceSecret ? opensAlert(keys.deviceSecret) : undefined
    return alertDev === undefined ? null : { alertDev, metaDevOnly: opensWithDeviceAlone() }
  },
  sosKeyErr: () => sosRun.keyErr,
  sosLegacy: () => sosView(held()),
  sosRebindErr: () => sosRun.rebindErr,
  sosRefresh: () => void refreshSos(),
  sosRetry: retries,

  // Where it goes
  sosPlan: (specs?: string) => shown(planNow(specs)),
  sosPlanOf: (source: Sos | string) => shown(sosPlan(source)),
  sosPlanStored: () => shown(sosPlan(held() ?? sosNetBind({}))),
  sosBind: () => sosNetBind({}),
  yggEngineTable: () => ports.engine.overlayTable(),
  sosDeposit: (alert: Hex, specs: string) => panicDeposit(specs, [alert]),
  async sosFire() {
    const record = held()
    return !!record?.alert && panicDeposit(record, alertsOf(record))
  },
  sosSent: () => [...orders.__sosSent ?? []],
  sosSentReset: () => void (orders.__sosSent = []),

  // Locks and wipes
  emojiState() {
    const record = emojiRec()
    if (!record) return null
    const { v, legacy, noticed, pool } = record
    return { v, legacy, noticed, sorted: pool.join() === pool.toSorted().join() }
  },
  relockForTest() {
    const isLocked = !!keys.vaultSaltHex
    lockNow()
    return isLocked
  },
  wipeLocalForTest() {
    wipeLocalData(true)
    return true
  },
  wipeForTest() {
    wipeLocalData(false)
    void wipeReload()
    return true
  },
  remoteWipeNow() {
    wipeLocalData(true)
    void wipeReload()
    return true
  },
}
