/**
 * The page inside the Android shell. Loaded there alone: it takes the vault's file, the keys of the phone's chip and the
 * phone's own lock, and puts them behind the ports that a browser leaves as they are.
 */
import { exportAccount } from '../backup/index.view.ts'
import { shell, shellOffers } from '../base/shell.ts'
import { reword } from '../base/text.ts'
import { withTimeout } from '../base/time.ts'
import { plugLock, opensAlert } from '../lock/index.ts'
import { plugNeighbours } from '../messaging/index.ts'
import { plugShell } from '../net/index.ts'
import { plugNotices } from '../platform/index.ts'
import { ageTimerArm } from '../store/index.ts'
import { nativeMigrateServers, yggTableUnpinBaked } from '../transport/index.ts'
import { joinSettings } from '../transport/index.view.ts'
import {
  idbDevRead, idbDeviceSecret, openRecord, parseRecord, plugKeyStore, plugVaultFile, setRememberCfg, shellFile, type VaultPick,
} from '../vault/index.ts'
import { offerBackground } from './background.view.ts'
import { bell } from './bells.ts'
import { bindingKnown, offerBinding, passwordSet } from './binding.ts'
import { completeWebView } from './browser.view.ts'
import { offerCheckup } from './checkup.view.ts'
import { devLabel } from './device-label.ts'
import { devOpenWait, devResolve, userBack, type Start } from './device-secret.ts'
import { phoneEngine } from './engine/engine.ts'
import { link, nativeTransport } from './engine/link.ts'
import { codeOf, ksCall, phoneKeys, recordLanded, type Answer } from './key-store.ts'
import { comeToRest, doc, followPhone, lockArm, lockCall, tendSecret } from './lock.ts'
import { atStart, foundAgain } from './lost.ts'
import { followEngine } from './network/agreement.ts'
import { alertEngine } from './network/alert.ts'
import { tellDebug, znsPanel } from './network/panel.view.ts'
import { phoneNotices } from './notices.ts'
import { closeKeyTrouble, showKeyTrouble, standWithoutKey } from './panel.view.ts'
import { paintPasswordStrip } from './password-strip.view.ts'
import { feedNativeKek, wipeNative } from './password-wrap.ts'
import { paintPhoneSecurity } from './security.view.ts'
import { lendShellLog } from './shell-log.view.ts'
import { useUpdater } from './updates.ts'
import { keepSecret } from './upkeep.ts'
import { watchArm, watchKill, watchPush } from './watch.ts'
import { PHONE_WORDS } from './words.ts'
export { screenRests } from './lock.ts'

const PROBE_MS = 8000
const UPKEEP_AFTER_MS = 4000

/** Before the stored record is looked for. */
export function enterAndroid(): void {
  reword(PHONE_WORDS)
  offerCheckup()
  lendShellLog()
  // With a copy of the account its key may ask for more: to lose it costs less.
  completeWebView(() => void tendSecret(true).then(paintPhoneSecurity))
  const operation = (name: string): string => `ZelnaVault.vault${name[0]!.toUpperCase()}${name.slice(1)}`
  if (shellOffers('ZelnaVault.vaultRead')) plugVaultFile(shellFile((name, args) => shell()!.call(operation(name), args), recordLanded))
  if (!shellOffers('ZelnaVault.ksMix')) return
  plugKeyStore(shellOffers('ZelnaVault.devOpen') ? { ...phoneKeys, keep: keepSecret, label: devLabel } : phoneKeys)
  plugLock({
    comeToRest,
    bindingKnown: () => bindingKnown(),
    paintShellRows: paintPhoneSecurity,
    busyChanged: (why, on) => void lockCall('lockDefer', { why, on }),
    armed() {
      passwordSet()
      paintPasswordStrip()
      void lockArm()
    },
    keyStoreTrouble(code) {
      void showKeyTrouble(code)
      return true
    },
    async wipeShell() {
      watchKill()
      await ksCall('ksWipe')
    },
    wipeEngine: wipeNative,
  })
  plugNeighbours({ bell })
  if (shellOffers('ZelnaNotices.show')) plugNotices(phoneNotices(() => void watchPush(true, doc)))
  if (nativeTransport()) enterNetwork()
  useUpdater()
  // This page holds no keys yet.
  void lockCall('lockState', { armed: false })
  followPhone()
}

function enterNetwork(): void {
  yggTableUnpinBaked()
  nativeMigrateServers()
  joinSettings(znsPanel)
  tellDebug()
  plugLock({ engine: alertEngine })
  followEngine(znsPanel.tick)
  link.bind()
  plugShell(phoneEngine)
}

/**
 * The device secret of this start, once the core is there. Null where the account opens without it, or where the store gives no
 * answer; an account that has nothing else ends at the key store's panel.
 */
export async function phoneSecret(pick: VaultPick, wiped: boolean, core: Promise<unknown>): Promise<Uint8Array | null> {
  const record = pick.err ? null : parseRecord(pick.raw)
  const kind: Start['kind'] = pick.err || (pick.raw && !record) ? 'unknown' : !record ? 'none' : record.mode === 'dev' || !record.salt ? 'dev' : 'pass'
  if (record?.kdf?.ks) void probeBinding(record.kdf.ks)
  if (!shellOffers('ZelnaVault.devOpen')) return idbDeviceSecret()
  const back = (): Promise<void> => userBack(lockCall)
  const store = idbDevRead()
  const first: Promise<Answer> = kind === 'dev' ? back().then(() => devOpenWait(back)) : devOpenWait()
  await core

  const opens = (secret: Uint8Array): boolean | undefined => {
    if (kind !== 'dev') return opensAlert(secret)
    try {
      openRecord(record!, secret)
      return true
    } catch {
      return false
    }
  }
  const found = await devResolve({ kind, wiped, opens }, await store, first)
  if (found.err === 'store') return null
  if (found.err !== undefined) return kind === 'dev' ? standWithoutKey(found.err) : null
  if (kind === 'dev' && found.sec && !opens(found.sec)) return standWithoutKey('mismatch')
  return found.sec
}

/** Before anybody types a password that could not help. */
async function probeBinding({ id, kcv }: { id: string; kcv: string }): Promise<void> {
  const state = await withTimeout(ksCall('ksProbe', { id, kcv }), PROBE_MS).then((answer) => String(answer['state']), codeOf)
  if (state === 'ok') return
  atStart.trouble = state
  await showKeyTrouble(state)
}

/** The account is open. */
export function phoneOpened(): void {
  closeKeyTrouble()
  foundAgain()
  feedNativeKek()
  // A key that is remembered would open the account without the phone's own.
  setRememberCfg(false)
  void lockArm()
  watchArm(doc)
  offerBackground()
  paintPasswordStrip()
  ageTimerArm(paintPasswordStrip)
  void offerBinding(exportAccount)
  // A secret that lay open keeps the phone's lock off until it is replaced.
  setTimeout(() => void tendSecret(), UPKEEP_AFTER_MS)
}
