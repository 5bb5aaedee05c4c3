/**
 * The account of this phone is set aside when its key is lost, and brought back when the key turns up. Neither deletes
 * anything, and both end in a reload: the disk changes behind this page.
 */
import { device } from '../base/device.ts'
import { idbDelete, idbRun } from '../base/indexed.ts'
import { toast, uiAlert, uiConfirm } from '../base/screens.ts'
import { IDB_ARCH, IDB_FILES, IDB_GENERATION } from '../base/store-names.ts'
import { t } from '../base/text.ts'
import { valuesWith, type ValueName } from '../base/values.ts'
import { comeToRest } from '../lock/index.ts'
import { run } from '../state/run.ts'
import { activeHeader, amSecondary, handOver, idbKv, keys, ksOf, sessKeyClear, setHeader, vaultSettle } from '../vault/index.ts'
import { dev, devKsOn, RAW } from './device-secret.ts'
import { ksCall, stopSweeping, type Answer } from './key-store.ts'
import { foundAgain } from './lost.ts'
import { noteSetAside, type SetAside } from './set-aside.ts'

const GENERATION = 'zelna_idb_gen'
export const ACKNOWLEDGED = 'zelna_ks_ack'

function takeSide(): Record<string, string> {
  const side: Record<string, string> = {}
  for (const key of valuesWith('account')) {
    const value = device.get(key)
    if (value !== null) side[key] = value
    device.remove(key)
  }
  return side
}

/** A secret that lies open in the page's store goes and comes with its account. */
async function swapRawSecret(put: number | undefined, take?: number): Promise<void> {
  await idbRun('zelna-kv', 'kv', 'readwrite', (store) => {
    const live = store.get(RAW)
    const stashed = store.get(`${RAW}.q.${take}`)
    stashed.onsuccess = () => {
      if (put !== undefined && live.result) {
        store.put(live.result, `${RAW}.q.${put}`)
        store.delete(RAW)
      }
      if (take === undefined || !stashed.result) return
      store.put(stashed.result, RAW)
      store.delete(`${RAW}.q.${take}`)
    }
  })
}

async function leave(): Promise<void> {
  run.locking = true
  setHeader(null)
  sessKeyClear()
  await device.kept()
  location.reload()
}

const stampOf = ({ ts }: Answer): number | undefined => (Number(ts) ? Number(ts) : undefined)

/** Makes room for the account in an export file. */
export async function ksRestoreFromExport(): Promise<void> {
  if (!(await uiConfirm(t('ks.restoreConfirm'), { danger: true }))) return
  stopSweeping()
  dev.hold = true
  const header = activeHeader()
  const ks = header?.kdf?.ks
  const ts = (await handOver()) ? await ksCall('vaultQuarantine').then(stampOf, () => undefined) : undefined
  if (!ts) {
    dev.hold = false
    return uiAlert(t('ks.qFail'))
  }
  // A key that is lost says nothing of where the secret lies: only one that lay open in the page's store needs no phone.
  const alone = !ks && devKsOn() && (header?.mode === 'dev' || !header?.salt) && dev.held?.wrap !== 'raw'
  noteSetAside({ ts, id: ks?.id ?? '', kcv: ks?.kcv ?? '', dev: alone ? 1 : 0, side: takeSide(), gen: IDB_GENERATION() })
  await swapRawSecret(ts)
  device.set(GENERATION, String(ts))
  foundAgain()
  device.remove(ACKNOWLEDGED)
  device.set('zelna_ob_import', '1')
  await leave()
}

export async function ksUnquarantine(back: SetAside): Promise<void> {
  if (amSecondary()) return toast(t('tab.readonly'))
  if (!(await uiConfirm(t('ks.unqConfirm'), { danger: true }))) return
  stopSweeping()
  dev.hold = true
  await comeToRest()
  await vaultSettle()
  const ks = ksOf(keys.vaultKey)
  const alone = !ks && !keys.vaultSaltHex && dev.held?.wrap === 'ks'
  let replaced: number | undefined
  try {
    if (!(await handOver())) throw new Error('the account that is open cannot be set aside')
    replaced = stampOf(await ksCall('vaultUnquarantine', { ts: back.ts }))
  } catch {
    dev.hold = run._fetchFrozen = false
    return uiAlert(t('ks.qFail'))
  }
  // Nothing of the account that goes may be written over the one that came.
  run.locking = true
  const side = takeSide()
  for (const [key, value] of Object.entries(back.side)) device.set(key as ValueName, value)
  await swapRawSecret(replaced, back.ts)
  const gen = IDB_GENERATION()
  if (!replaced && back.gen !== gen) await Promise.all([IDB_FILES(), IDB_ARCH()].map((name) => idbDelete(name)))
  if (back.gen) device.set(GENERATION, back.gen)
  else device.remove(GENERATION)
  noteSetAside(replaced ? { ts: replaced, id: ks?.id ?? '', kcv: ks?.kcv ?? '', dev: alone ? 1 : 0, side, gen } : undefined, back.ts)
  await leave()
}

/** Whether an account that was set aside could be opened again now. */
export async function canBringBack(aside: SetAside): Promise<boolean> {
  const state = (method: string, args: object): Promise<unknown> => ksCall(method, args).then((answer) => answer['state'], () => 'busy')
  if (aside.id) return (await state('ksProbe', { id: aside.id, kcv: aside.kcv })) === 'ok'
  if (aside.dev !== 1) return true
  const wrap = await state('devProbe', { ts: aside.ts })
  return wrap === 'ok' || (wrap === 'none' && !!(await idbKv('get', `${RAW}.q.${aside.ts}`)))
}
