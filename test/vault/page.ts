/** A page with nothing but the vault: starts like the client, then saves on and on until somebody kills the browser. */
import { account_new, coreInit } from '../../src/core/index.ts'
import { run } from '../../src/state/run.ts'
import { state } from '../../src/state/state.ts'
import {
  adoptPick, amSecondary, awaitWriterRole, deleteIndexedStores, deriveNewVaultKey, finishWipe, forgetKeys, idbDeviceSecret, keys, loadInner,
  openRecord, parseRecord, plugPage, plugVault, plugWorker, removeDeviceTraces, saveAhead, saveNow, startVault, syncIdentity,
  vaultBootPick, vaultClearNative, vgenBump,
} from '../../src/vault/index.ts'
import { realPage, realWorker } from '../../src/vault/index.view.ts'

const COUNTER = 'saves'
const told: { abandoned: number; readOnly: boolean } = { abandoned: 0, readOnly: false }

async function start() {
  plugPage(realPage())
  plugWorker(realWorker())
  plugVault({ abandonSessions: () => void told.abandoned++, roleChanged: (readOnly) => (told.readOnly = readOnly) })
  startVault()
  let pick = await vaultBootPick()
  if (!pick.err && pick.wiped) {
    await finishWipe()
    pick = await vaultBootPick()
  }
  const secret = idbDeviceSecret()
  await coreInit()
  keys.vaultKey = keys.deviceSecret = await secret
  if (pick.err) return { error: pick.err }
  adoptPick(pick)
  const record = parseRecord(pick.raw)
  const web = localStorage.getItem('zelna')
  if (record) loadInner(openRecord(record, keys.vaultKey!))
  else state.account = account_new()
  syncIdentity()
  run._stateLoaded = true
  await awaitWriterRole()
  if (!amSecondary()) saveNow('boot')
  return { me: state.myKey, saves: state.sendCtr[COUNTER] ?? 0, found: !!record, webWasOld: web !== pick.raw, ...told }
}

/** Saves ahead as fast as the disk answers; each answer leaves the browser before the next change begins. */
async function saveOn(kilobytes: number): Promise<void> {
  state.groupWiped = Object.fromEntries(Array.from({ length: kilobytes }, (_, i) => [`${i}`.padEnd(1000, 'x'), i]))
  for (;;) {
    state.sendCtr[COUNTER] = (state.sendCtr[COUNTER] ?? 0) + 1
    vgenBump()
    const count = state.sendCtr[COUNTER]
    if (await saveAhead('send')) await fetch(`/answered${location.search}=${count}`)
    else await new Promise((resolve) => setTimeout(resolve, 5))
  }
}

async function wipe(): Promise<boolean> {
  forgetKeys()
  removeDeviceTraces()
  localStorage.setItem('zelna_wipe_sw', '1')
  await deleteIndexedStores()
  return vaultClearNative()
}

/** The derivation of an unlock, on its own thread: how often the page could still act meanwhile. */
async function deriveKey(): Promise<{ length: number; acted: number }> {
  let acted = 0
  const beat = setInterval(() => acted++, 10)
  const key = await deriveNewVaultKey('пароль', new Uint8Array(16))
  clearInterval(beat)
  return { length: key.length, acted }
}

const tools = { start, saveOn, wipe, deriveKey, saves: () => state.sendCtr[COUNTER] ?? 0, readOnly: amSecondary }
export type Tools = typeof tools
Object.assign(window, { tools })
