/** What sessions and their repair show to whoever looks inside, and how a script breaks and heals them. */
import { unhex } from '../../base/bytes.ts'
import { setChaos, orders, type Chaos } from '../../base/faults.ts'
import { markDirty } from '../../base/screens.ts'
import { DAY_MS, now, since } from '../../base/time.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import type { Contact, Hex, PeerKey } from '../../state/types.ts'
import { keyOrNamed, markUnreadable } from '../../store/index.ts'
import { loadInner, save, saveNow, setMigrated, stateToInner, vgenBump } from '../../vault/index.ts'
import { drops } from '../drops.ts'
import { healTick } from '../healing/heal.ts'
import { abandonAllSessions, queueReinitAll } from '../healing/reinit.ts'
import { memory } from '../memory.ts'
import { neighbours } from '../ports.ts'
import { piecesWaiting } from '../polling/pieces.ts'
import { processEnvelope } from '../receiving/envelope.ts'
import { flushOutbox, flushOutboxSoon } from '../sending/outbox.ts'
import { allMessages } from '../session/bubbles.ts'
import { sessionSeedHex, sidOf } from '../session/identity.ts'
import { isMid } from '../session/mids.ts'
import { cachePeerPq, PQ_PEER_STALE_MS, pqStale } from '../session/peer-keys.ts'
import { requeueMsgs } from '../session/requeue.ts'
import { dropSession } from '../session/reset.ts'
import { traces } from '../traces.ts'

export const repaint = (): void => markDirty('chat', 'contacts')
export const held = (key: PeerKey): Contact | undefined => (Object.hasOwn(state.contacts, key) ? state.contacts[key] : undefined)
/** By key or name. */
export const named = (who: string): PeerKey => keyOrNamed(who ?? '') ?? ''
/** The same; without any the open chat. */
export const asked = (who?: string): PeerKey => (who ? named(who) : state.selected ?? '')

/** False for nobody; else what changed is on its way to the disk. */
function changed(who: string, change: (c: Contact, key: PeerKey) => void): boolean {
  const key = named(who)
  const c = held(key)
  if (!c) return false
  change(c, key)
  saveNow('debug')
  return true
}

const reinits = () => state.outbox.filter(({ ctrl }) => ctrl === 'reinit')

function lose(key: PeerKey): boolean {
  if (!state.sessions[key]) return false
  dropSession(key)
  save('debug')
  void healTick()
  return true
}

function putBack(text: string): true {
  loadInner(text)
  vgenBump()
  abandonAllSessions()
  setMigrated(false)
  queueReinitAll()
  neighbours.recordPutBack()
  saveNow('debug')
  repaint()
  void flushOutbox()
  return true
}

function poke(key: PeerKey, what: string): boolean {
  const c = held(key)
  if (!c) return false
  if (what === 'rekey') {
    c.rkPend = { e: c.oe ?? '', at: 0 }
    state._mut++
    return true
  }
  if (what !== 'requeue') return false
  let last
  for (const m of allMessages(c)) if (m.who === 'me' && isMid(m.mid) && m.text) last = m
  if (!last) return false
  markUnreadable(last)
  requeueMsgs(key, [last])
  flushOutboxSoon()
  return true
}

function repairState(key: PeerKey) {
  const c: Partial<Contact> = held(key) ?? {}
  const { sx } = c
  return {
    ok: !!sx?.ok, r: sx?.r ?? null, n: sx?.n ?? 0, oe: c.oe?.slice(0, 16) ?? null, sid: sidOf(key), sync: !!c.sync,
    dead: state.ephDead[key]?.length ?? 0, rkPend: !!c.rkPend, rkNext: c.rkNext ?? null, pending: state.pendingInit.has(key),
    seed: sessionSeedHex(state.sessions[key]), oEp: c.oEp ?? 0, lockQ: c.lockQ?.length ?? 0, peerPskT: c.peerPskT ?? null,
    rkDay: (c.rkAt ?? []).filter((at) => since(at) < DAY_MS).length, prB: c.prB ?? null, bi: sx?.nb ?? 0,
  }
}

/** As if a key of this age were cached. Nobody else ever sees this contact. */
function isStaleAt(age: unknown): boolean {
  const name = '__pqprobe__'
  const at = typeof age === 'number' ? now() - age : (age as number)
  state.contacts[name] = { name, lastSeen: 0, unread: 0, messages: [], peerPq: '00'.repeat(16), peerPqAt: at }
  try {
    return pqStale(name)
  } finally {
    delete state.contacts[name]
  }
}

export const open = {
  spool: () => state.spool.length,
  seen: () => state.seen.length,
  dropped: () => drops.count,
  dropStats: () => ({ ...drops.why, total: drops.count }),
  sxStats: () => ({ ...state.sxStats }),
  pqMax: () => PQ_PEER_STALE_MS,
  /** Marks of mailboxes that no client has any more. */
  twinCount: () => 0,
  legDeposits: () => 0,
  legPending: () => 0,
}

export const driven = {
  // Faults and clocks
  chaos(orders?: Chaos) {
    setChaos(orders)
    return true
  },
  sxClock(clocks?: Record<string, unknown>) {
    orders.__sx = clocks
    return true
  },
  skew(ms: number) {
    orders.__skew = ms | 0
    return now()
  },

  // What comes
  initials: () => [...traces.initials],
  clearSeenInit() {
    state.seenInit.length = 0
    state.seenInitSet.clear()
    saveNow('debug')
    return true
  },
  async inject(envelope: Hex) {
    run._envBusy++
    try {
      return await processEnvelope(unhex(envelope), {})
    } finally {
      run._envBusy--
      saveNow('debug')
      repaint()
    }
  },
  pieceAsm: piecesWaiting,
  rxTrace(key: PeerKey, mid: Hex) {
    const cursor = state.recvCursor[key] ?? 0
    return {
      seen: !!state.rxMid[key]?.some(([known]) => known === mid),
      ack: state.ackRx[key] ?? null,
      cursor,
      done: (state.recvDone[key] ?? []).filter((n) => n >= cursor).slice(-10),
      fail: [...memory.recvFail.get(key)?.keys() ?? []],
      sid: sidOf(key),
      spool: state.spool.flatMap(({ rk, rn }) => (rk === key ? rn ?? [] : [])),
    }
  },
  themTexts: (key: PeerKey) => [...held(key)?._older ?? [], ...held(key)?.messages ?? []].flatMap(({ who, text }) => (who === 'them' ? text ?? '' : [])),
  sysTexts: (key: PeerKey) => (held(key)?.messages ?? []).flatMap(({ who, text }) => (who === 'sys' ? text ?? '' : [])),

  // Sessions, lost and healed
  dropSession: lose,
  heal: lose,
  healTick,
  sxPoke: poke,
  sxState: repairState,
  seedHist: (key: PeerKey) => [...state.seedHist[key] ?? []],
  sessionSeed: (key: PeerKey) => sessionSeedHex(state.sessions[key]),
  abandonForTest(re?: boolean) {
    abandonAllSessions()
    if (re) queueReinitAll()
    for (const item of re ? reinits() : []) delete item.at
    saveNow('debug')
    void flushOutbox()
    return reinits().length
  },
  queueReinitAll() {
    queueReinitAll()
    saveNow('debug')
    return reinits().map(({ key }) => key)
  },
  snapshot: stateToInner,
  restoreSnapshot: putBack,
  myKey: () => state.myKey,
  myKeyHex: () => state.myKey,

  // The keys of others
  cachePeerPqProbe: (key: PeerKey, pq: Hex, generation: number) => cachePeerPq(key, unhex(pq), generation, false),
  cachePeerPqInband: (key: PeerKey, pq: Hex, generation: number) => cachePeerPq(key, unhex(pq), generation, true),
  peerPqState: (key: PeerKey) => ({ pq: held(key)?.peerPq ?? null, gen: held(key)?.peerPqGen ?? 0 }),
  forceStalePq: (who: string) => changed(who, (c) => void (c.peerPqAt = 1)),
  skewPeerPq: (who: string, ms: number) => changed(who, (c) => void (c.peerPqAt = now() + ms)),
  holdPqRefresh(who: string, on: boolean) {
    const key = named(who)
    if (!held(key)) return false
    memory.pqRefreshing[on ? 'add' : 'delete'](key)
    return true
  },
  pqProbe: isStaleAt,
  hybrid(who?: string) {
    const key = asked(who)
    const c = held(key)
    return {
      sends: traces.hybrid, classical: traces.classical, classicalKinds: [...traces.classicalSeals],
      hasPeerPq: !!c?.peerPq, peerPqGen: c?.peerPqGen ?? 0, peerPqAt: c?.peerPqAt ?? 0, stale: pqStale(key),
    }
  },
  pskVerifyState: (key: PeerKey) => {
    const c = held(key)
    return { verified: !!c?.verified, manual: !!c?.verifiedManual, pskOk: !!c?.pskOk, pskStrong: !!c?.pskStrong }
  },
  pskVerifyForge: (key: PeerKey, fields: object) => changed(key, (c) => void Object.assign(c, fields)),

  // Every client has mailboxes that change with each frame: one is heard from there, or not yet.
  flags: (key?: PeerKey) => ({ peerRotates: rotates(asked(key)), legacyPeer: false }),
  mig: (key?: PeerKey) => ({ legacy: false, twin: false, rotates: rotates(asked(key)) }),
  migExpire(key?: PeerKey) {
    changed(asked(key), (_c, peer) => void (state.migStart[peer] = now() - MIG_WINDOW_MS - 1))
  },
  setLegacy: () => false,

  peerResidue(key: PeerKey) {
    const left: Record<string, true> = {}
    const { sendCtr, recvCursor, lastReadSent, migStart, recvDone, stuckSince, outFrames, seedHist, seenFrames, contacts, sessions } = state
    const records = { sendCtr, recvCursor, lastReadSent, migStart, recvDone, stuckSince, outFrames, seedHist, seenFrames, contacts, sessions }
    for (const [name, record] of Object.entries(records)) if (key && Object.hasOwn(record, key)) left[name] = true
    const { recvStuck, detectAt, lastPresenceAt } = memory
    for (const [name, map] of Object.entries({ recvStuck, detectAt, lastPresenceAt })) if (map.has(key)) left[name] = true
    if (key && Object.values(state.incomingFiles).some(({ sk }) => sk === key)) left['incomingFiles'] = true
    return left
  },
}

/** So long the window of a new session stays open. */
const MIG_WINDOW_MS = 600_000
const rotates = (key: PeerKey): boolean => !!state.recvCursor[key] || !!state.recvDone[key]?.length
