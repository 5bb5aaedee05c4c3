/**
 * A bot keeps its sessions in memory: when it restarts, what was sealed on them is never read. It then publishes its
 * bundle with a higher prekey id, and that increase, for bots alone, resets the session.
 */
import { markDirty } from '../../base/screens.ts'
import { now, since } from '../../base/time.ts'
import { anyReady, fetchBundleAny } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { addNote } from '../../store/index.ts'
import { may, save } from '../../vault/index.ts'
import { memory } from '../memory.ts'
import { allMessages } from '../session/bubbles.ts'
import { retireSession } from '../session/identity.ts'
import { withSendLock } from '../session/lock.ts'
import { cachePeerPq, readBundle } from '../session/peer-keys.ts'
import { resetCounters } from '../session/reset.ts'
import { flushOutbox } from './outbox.ts'

const BOT_PROBE_MIN_MS = 45_000
const BOT_B_TIMEOUT_MS = 60_000

/** The bot has ever spoken here. */
export function botStarted(c: Contact): boolean {
  if (!c.botEverIn) for (const m of allMessages(c)) if (m.who === 'them') c.botEverIn = true
  return !!c.botEverIn
}

/** Never for a lone service frame: bot mode starts look-ups that tell a relay who looks whom up. */
export function markAsBot(key: PeerKey): void {
  const c = state.contacts[key]
  if (!c || c.bot) return
  c.bot = true
  c.botSessionGen ??= 0
  save('bot')
  void kickBotProbe(key)
  markDirty('chat', 'contacts')
}

export async function kickBotProbe(key: PeerKey): Promise<void> {
  if (!may('represent')) return // Its session is someone else's now.
  const c = state.contacts[key]
  const last = memory.botProbeAt.get(key)
  const soon = last !== undefined && since(last) < BOT_PROBE_MIN_MS
  if (!c?.bot || !c.sign || memory.botReinit.has(key) || memory.pqRefreshing.has(key) || soon || !anyReady('idCh')) return
  memory.botProbeAt.set(key, now())
  memory.pqRefreshing.add(key)
  try {
    const { bundle } = await fetchBundleAny(c.sign)
    // A substituted bundle never touches a healthy session.
    const seen = bundle && readBundle(bundle, c.sign)
    if (!seen || state.contacts[key] !== c) return
    cachePeerPq(key, seen.peerPq, seen.peerPqGen, false)
    const base = c.botSessionGen ?? 0
    if (!base) {
      c.botSessionGen = seen.prekeyId
      save('bot')
    } else if (seen.prekeyId > base) {
      await botReset(key, seen.prekeyId)
    }
  } catch {
    // The next message to the bot probes again.
  } finally {
    memory.pqRefreshing.delete(key)
  }
}

/** Where no bundle can be looked up, a long silence after a text counts as a restart; a bot that never spoke is left alone. */
export async function botCheckBeforeSend(key: PeerKey): Promise<void> {
  const c = state.contacts[key]
  if (!c?.bot) return
  const sentAt = memory.botSentAt.get(key)
  const silent = sentAt !== undefined && now() - sentAt > BOT_B_TIMEOUT_MS
  if (!anyReady('idCh') && c.botEverIn && silent && state.sessions[key]) await botReset(key, 0)
  void kickBotProbe(key)
}

/** `newGen` 0: not known, the next probe learns it. True when a session was torn down. */
async function botReset(key: PeerKey, newGen: number): Promise<boolean> {
  const c = state.contacts[key]
  const outstanding = (): boolean => state.pendingFirst[key] !== undefined || state.pendingInit.has(key)
  if (!c?.bot || memory.botReinit.has(key) || outstanding() || !state.sessions[key]) return false
  memory.botReinit.add(key)
  try {
    const done = await withSendLock(key, () => {
      if (state.contacts[key] !== c || outstanding() || !state.sessions[key]) return false
      retireSession(key)
      state.pendingInit.delete(key)
      delete state.pendingFirst[key]
      resetCounters(key)
      memory.botSentAt.delete(key)
      if (newGen) c.botSessionGen = newGen
      return true
    })
    if (!done) return false
    addNote(key, 'sys.botRestarted')
    save('bot-reset')
    markDirty('chat', 'contacts')
    void flushOutbox()
    return true
  } finally {
    memory.botReinit.delete(key)
  }
}
