/**
 * What the diagnosis shows: counts, states and times, read at the moment they are painted. Never a text, a private key or
 * the push secret. What names a person stays on the screen and is left out of the copy.
 */
import { hex } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { shell } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { CLIENT_VERSION } from '../base/version.ts'
import { callFigures } from '../calls/index.ts'
import { liveObjects } from '../core/index.ts'
import { beaconFigures, messagingFigures, presenceInfo } from '../messaging/index.ts'
import { namesState } from '../names/index.ts'
import {
  anyReady, bundleHealthLabel, keyFp, netPane, ownedLabels, poolCounts, PUSH_URL, PUSH_VAPID, relays, type RelayChannel, type RelayEntry,
} from '../net/index.ts'
import { relayScheme } from '../net/index.view.ts'
import { notifyEnabled } from '../platform/index.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { nameOf, nameOfKey } from '../store/index.ts'
import { nupActive, nupLine } from '../updater/index.ts'
import { amSecondary, jobStates, keys, keyStore } from '../vault/index.ts'
import { voiceFigures } from '../voice/index.ts'
import { memory } from './memory.view.ts'
import { lastPing } from './pings.ts'
import { age, count, row, yes, type Section } from './row.ts'
import { surroundings } from './surroundings.view.ts'

/**
 * Reads everything anew at each call. The panel calls it for every repaint and once more for the
 * copy, so copied figures can differ from those on the screen. Each relay gets a section of its
 * own, in the order of the list.
 */
export function dbgRows(): Section[] {
  return [connection(), memory(), ...relays.map(relaySection), account(), delivery(), openChat(), call(), notices(), surroundings()]
}

/**
 * The rows for an update and for the engine are there only when there is something to report; the
 * others always stand, with a dash where a reading gives nothing. The wait of a job is rounded up,
 * so 1,200 ms left reads as 2 s.
 */
function connection(): Section {
  // The names here are what the polling row prints. With id and queue on, it reads "id,queue";
  // with none on, the empty text is turned into null so that a dash appears instead of a blank.
  const polls = { id: run.pollingId, sess: run.pollingSess, queue: run.pollingQueues }
  return {
    title: t('dbg.conn_sect'),
    rows: [
      row(t('dbg.relays_set'), () => relays.length),
      row(t('dbg.up_total'), () => `${poolCounts().up}/${relays.length}`),
      row(t('dbg.catalog_id'), () => anyReady('idCh')),
      row(t('dbg.mail_anon'), () => anyReady('anonCh')),
      row(t('dbg.os_net'), () => navigator.onLine),
      row(t('dbg.masking'), () => true),
      row(t('dbg.frozen'), () => state.migrated),
      row(t('dbg.polling'), () => Object.entries(polls).flatMap(([name, on]) => (on ? name : [])).join(',') || null),
      row(t('dbg.my_status'), () => state.selfStatus),
      row(t('dbg.jobs'), () => jobStates().map(({ name, running, waiting, next }) =>
        `${name} ${running} / ${waiting}${next ? ` (${Math.ceil((next - now()) / 1000)} s)` : ''}`).join(', ')),
      row(t('dbg.queues'), () => ownedLabels().length),
      row(t('dbg.names'), () => {
        // Without sync there is a dash. A height of 120 with no known target reads 120/?, and the
        // reason and number of errors follow only when there are some.
        const { network, sync } = namesState()
        return sync ? `${network} ${sync.height}/${sync.target ?? '?'}${sync.errors ? ` (${sync.errors.why} × ${sync.errors.count})` : ''}` : null
      }),
      row(t('dbg.runtime'), () => shell()?.system ?? shell()?.platform ?? 'Browser'),
      row(t('dbg.version'), () => CLIENT_VERSION),
      ...(nupActive() ? [row(t('dbg.update'), nupLine)] : []),
      ...(netPane?.engine ? [row(t('dbg.engine'), () => netPane!.engine!() || null)] : []),
    ],
  }
}

/**
 * `at` counts from 0, the title from 1. A socket state of -1 means that the channel has no socket,
 * since 0 is already the state of one that is connecting.
 */
function relaySection(relay: RelayEntry, at: number): Section {
  // Returns a reader instead of a text, so that it runs inside row() and a failure stays in that
  // row. idCh comes first, then anonCh; if either throws, the dash stands for both.
  const both = (read: (channel: RelayChannel) => string | number) => () => `${read(relay.idCh)} / ${read(relay.anonCh)}`
  // May be undefined: the version then reads as unknown, and build and release show a dash. A
  // rel_seq of 7 with a rel_epoch of 2 reads "7 · e2"; without an epoch only the 7 is left.
  const report = relay.relVer
  return {
    title: `${t('dbg.relay')} ${at + 1}`,
    rows: [
      row('URL', () => relay.url),
      row(t('dbg.key_fp'), () => keyFp(relay.key)),
      row(t('dbg.scheme'), () => relayScheme(relay)),
      row(`idCh/anonCh ${t('dbg.ready')}`, both((channel) => (channel.ready() ? '●' : '○'))),
      row('Noise id/anon', both((channel) => yes(!!channel.noise?.ready))),
      row('WS readyState id/anon', both((channel) => channel.ws?.readyState ?? -1)),
      row(`${t('dbg.rpc_flight')} id/anon`, both((channel) => channel.pending.size)),
      row(`${t('dbg.reconnect')} id/anon`, both((channel) => `${channel.retries}${channel.timer ? '⏱' : ''}`)),
      row('gen id/anon', both((channel) => channel.gen)),
      row(t('dbg.ping'), () => {
        // Nothing is known before the first answer, and an answer may be null; both read as no
        // connection. The test is for a number, not for truth, so a round trip of 0 ms still
        // counts as measured.
        const { ms, at } = lastPing(relay) ?? {}
        return typeof ms === 'number' ? `${ms} ${t('dbg.ping_ms')} · ${age(at)}` : t('dbg.no_conn')
      }),
      row(t('dbg.relay_ver'), () => report?.ver ?? t('ver.unknown')),
      row(t('dbg.relay_build'), () => report?.build),
      row(t('dbg.relay_rel'), () => report && `${report.rel_seq || 0}${report.rel_epoch ? ` · e${report.rel_epoch}` : ''}`),
    ],
  }
}

/**
 * The device key row shows where the key is kept, never the key: the store's own label if it gives
 * one, otherwise a fixed word when a secret is held.
 */
function account(): Section {
  // Every field besides the count is taken for a reason and printed with its number. A count of 3
  // with reasons a 2 and b 1 reads "3 (a 2 · b 1)"; a count of 0 stands alone.
  const { count: lost, ...why } = messagingFigures().dropped
  return {
    title: t('dbg.account_sect'),
    rows: [
      row(t('dbg.account_created'), () => !!state.account),
      row(t('dbg.core'), () => Object.keys(liveObjects()).length > 0 && 'ok'),
      row(t('dbg.boot_done'), () => run._stateLoaded),
      row(t('dbg.bundle'), bundleHealthLabel),
      row(t('dbg.lost'), () => lost + (lost ? ` (${Object.entries(why).map((pair) => pair.join(' ')).join(' · ')})` : '')),
      row(t('dbg.contacts'), () => count(state.contacts)),
      row(t('dbg.channels'), () => count(state.channels)),
      row(t('dbg.groups'), () => count(state.groups)),
      row(t('dbg.deviceKey'), () => keyStore.label?.() ?? (keys.deviceSecret && 'IndexedDB')),
      row('secondary tab', amSecondary),
    ],
  }
}

/**
 * The row that says why something waits lists peers, so it is marked personal and copy() leaves it
 * out. A new row that identifies somebody needs the same mark. Healing steps that never happened
 * are skipped, and if none did, the row shows a dash.
 */
function delivery(): Section {
  const { heal, queues } = messagingFigures()
  return {
    title: t('dbg.session_sect'),
    rows: [
      row(t('dbg.sessions'), () => count(state.sessions)),
      row('pendingInit (glare)', () => state.pendingInit.size),
      row(t('dbg.peers_counters'), () => count(state.sendCtr)),
      row('Outbox/spool/seen', () => `${state.outbox.length} / ${state.spool.length} / ${state.seen.length}`),
      row(t('dbg.why'), () => queues.map(({ peer, w }) => `${peer}: ${w}`).join(' | ') || null, true),
      row(t('dbg.heal'), () => Object.entries(heal).flatMap(([what, n]) => (n ? `${what} ${n}` : [])).join(' · ') || null),
      row(t('dbg.incoming_files'), () => count(state.incomingFiles)),
    ],
  }
}

function openChat(): Section {
  const key = state.selected ?? ''
  // The selected key need not belong to a contact. Then the section has a title but no rows, and
  // the panel draws no table for it.
  const contact = state.contacts[key]
  if (!contact) return { title: 'Presence: —', rows: [] }
  return {
    title: 'Presence',
    rows: [
      row('chat', () => `${nameOfKey(key)} · ${key.slice(0, 12)}…`, true),
      row('presence', () => `${contact.presence ?? '—'} → ${presenceInfo(contact, key).label}`),
      row('lastSeen', () => age(contact.lastSeen)),
      row('session / psk ok peer', () => `${yes(key in state.sessions)} / ${[contact.psk, contact.pskOk, contact.peerPsk].map((set) => yes(!!set)).join(' ')}`),
      row('last msg from them', () => age(contact.messages.findLast(({ who }) => who === 'them')?.ts)),
      row('same name / same sign', () => {
        // The open contact is left out, so any number above 0 means that somebody else shares the
        // name or the signing key. Two others of the same name, one of them with the same key,
        // give 2 / 1.
        const others = Object.entries(state.contacts).filter(([other]) => other !== key).map(([, c]) => c)
        // Compared as hex, because two byte arrays with equal content are still different objects.
        // If the open contact has no signing key, nothing matches and the count is 0.
        const sign = contact.sign && hex(contact.sign)
        return `${others.filter((c) => nameOf(c) === nameOf(contact)).length} / ${others.filter((c) => c.sign && hex(c.sign) === sign).length}`
      }),
      row('beacon rx / tx', () => {
        const { heard, sent } = beaconFigures(key)
        return `${age(heard)} / ${age(sent)}`
      }),
      row('unacked / fails', () => {
        const { unacked, fails } = beaconFigures(key)
        return `${unacked} / ${fails}`
      }),
    ],
  }
}

function call(): Section {
  // Without a call all four names are undefined and both rows show a dash. The call's state is
  // renamed because `state` is already the imported client state.
  const { state: at, isThere, frames, sound } = callFigures() ?? {}
  return {
    title: t('dbg.call_sect'),
    rows: [
      row(t('dbg.call_state'), () => at && [at, ...(isThere ? [t('dbg.call_there')] : []), t('dbg.call_frames', { n: frames })].join(' · ')),
      row(t('dbg.call_sound'), () => sound && t('dbg.call_soundValue', {
        out: sound.play.ctxState, ear: sound.play.earAu, encoded: sound.cap.encoded, sent: sound.cap.sent,
        mic: sound.cap.inRmsMax?.toFixed(2), decoded: sound.play.decoded, loud: sound.play.outRmsMax?.toFixed(2),
      })),
    ],
  }
}

/**
 * The push secret is reduced to yes or no before it reaches a row. The push settings count as
 * present only when both address and key are set. The worker row asks whether one controls this
 * page, and reads no where the browser offers no service workers.
 */
function notices(): Section {
  return {
    title: t('dbg.notif_sect'),
    rows: [
      row(t('dbg.enabled'), notifyEnabled),
      row(t('dbg.push_config'), () => !!(PUSH_URL() && PUSH_VAPID())),
      row(t('dbg.push_secret'), () => !!device.get('zelna_push_secret')),
      row(t('dbg.sw_registered'), () => !!navigator.serviceWorker?.controller),
      row(t('dbg.win_focused'), () => document.hasFocus()),
      row(t('dbg.visibility'), () => document.visibilityState),
      row(t('dbg.shell'), () => shell()?.platform === 'desktop'),
      row(t('dbg.voice'), () => {
        const { engine, keepsPitch, rate, errors, last } = voiceFigures()
        return [engine, `preservesPitch ${yes(keepsPitch)}`, `rate ${rate}`, `errors ${errors}`, ...(last ? [last] : [])].join(' · ')
      }),
    ],
  }
}
