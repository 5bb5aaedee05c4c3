/**
 * What the diagnosis shows: counts, states and times, read at the moment they are painted. Never a text, a private key or
 * the push secret. What names a person stays on the screen and is left out of the copy.
 */
import { hex } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { shell } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { now, since } from '../base/time.ts'
import { CLIENT_VERSION } from '../base/version.ts'
import { callFigures } from '../calls/index.ts'
import { liveObjects } from '../core/index.ts'
import { glassState } from '../glass/index.view.ts'
import { _fsDiag, fsK, fsOs, fsUser } from '../kit/index.view.ts'
import { beaconFigures, messagingFigures, presenceInfo } from '../messaging/index.ts'
import { namesState } from '../names/index.ts'
import {
  anyReady, bundleHealthLabel, keyFp, netPane, ownedLabels, poolCounts, PUSH_URL, PUSH_VAPID, relays, type RelayChannel, type RelayEntry,
} from '../net/index.ts'
import { relayScheme } from '../net/index.view.ts'
import { notifyEnabled } from '../platform/index.ts'
import { _memRing } from '../state/footprint.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { nameOf, nameOfKey } from '../store/index.ts'
import { _safeFit, safeInsets } from '../ui/index.view.ts'
import { nupActive, nupLine } from '../updater/index.ts'
import { amSecondary, jobStates, keys, keyStore, saveStats, stateToInner } from '../vault/index.ts'
import { voiceFigures } from '../voice/index.ts'

export interface Row {
  label: string
  value: string
  /** Names somebody. */
  personal?: boolean
}

export interface Section {
  title: string
  rows: Row[]
}

const MIB = 2 ** 20
const SIZES_MS = 10_000

const yes = (on: boolean): string => t(on ? 'dbg.yes' : 'dbg.no')
const count = (record: object): string => String(Object.keys(record).length)

/** One figure that fails leaves the others standing. */
function row(label: string, read: () => string | number | boolean | null | undefined, personal = false): Row {
  let value: ReturnType<typeof read>
  try {
    value = read()
  } catch {
    value = undefined
  }
  return { label, personal, value: typeof value === 'boolean' ? yes(value) : String(value ?? '—') }
}

export function dbgRows(): Section[] {
  return [connection(), memory(), ...relays.map(relaySection), account(), delivery(), openChat(), call(), notices(), surroundings()]
}

function connection(): Section {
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

function memory(): Section {
  const saves = saveStats()
  const { usedJSHeapSize, jsHeapSizeLimit } = (performance as { memory?: Record<string, number> }).memory ?? {}
  const pictures = [...document.images]
  const decoded = pictures.reduce((sum, { naturalWidth, naturalHeight }) => sum + naturalWidth * naturalHeight * 4, 0)
  return {
    title: t('dbg.memory_sect'),
    rows: [
      row(t('dbg.heap'), () => usedJSHeapSize && `${Math.round(usedJSHeapSize / MIB)} / ${Math.round(jsHeapSizeLimit! / MIB)} MB`),
      row(t('dbg.handles'), () => {
        const live = Object.entries(liveObjects()).sort(([, a], [, b]) => b - a)
        const top = live.slice(0, 3).map(([kind, n]) => `${kind}:${n}`).join(' ')
        return live.reduce((sum, [, n]) => sum + n, 0) + (top && ` (top3: ${top})`)
      }),
      row('DOM nodes', () => document.getElementsByTagName('*').length),
      row('LG2 layers', glassState),
      row('sampler', () => _memRing.map(([seconds, ...rest]) => `t+${seconds}:${rest.map((value) => (value < 0 ? '—' : value)).join('/')}`).join(' ') || null),
      row('images', () => `${pictures.length} · ≈${(decoded / MIB).toFixed(1)} MB decoded`),
      row('blob: URLs', () => `${document.querySelectorAll('[src^="blob:"]').length} in DOM`),
      row('channels/posts', () => {
        const all = <Entry>(held: Record<string, Entry>, length: (entry: Entry) => number): number => Object.values(held).reduce((sum, one) => sum + length(one), 0)
        const [posts, msgs] = [all(state.channels, (c) => c.posts.length), all(state.contacts, (c) => c.messages.length)]
        return `${count(state.channels)} / ${posts} · contacts ${count(state.contacts)} · msgs ${msgs}`
      }),
      row(t('dbg.vault'), () => [
        `${Math.floor(saves.vaultLen / 1024)} KB`, saves.b64 ? 'b64' : 'hex', saves.backend,
        `dirty ${yes(saves.dirty)}${saves.dirty ? ` (${Math.round(saves.dirtyAge / 1000)} ${t('dbg.sec')})` : ''}`, saves.wedged && 'WEDGED',
      ].filter(Boolean).join(' · ')),
      row(t('dbg.writes'), () => t('dbg.writesValue', { perMin: saves.perMin, mb: saves.mbPerMin, skipped: saves.skipped, total: saves.total })),
      row(t('dbg.lastWrite'), () => saves.total > 0
        && `${saves.lastMs} ms (ser / seal / store: ${saves.lastSplit.map(Math.round).join(' / ')})` || null),
      row(t('dbg.sections'), vaultSections),
      row(t('dbg.waiting'), () => {
        const { outbox, outFrames, pr, spool } = saves.queues
        return `outbox ${outbox} · outFrames ${outFrames} (pr ${pr}) · spool ${spool}`
      }),
      row(t('dbg.writers'), () => Object.entries(saves.writers).sort(([, a], [, b]) => b - a).map((pair) => pair.join(' ')).join(' · ') || null),
    ],
  }
}

let sizes = '—'
let sizedAt = 0

/** How much of the record each part takes. Measuring writes out the whole record, so it happens seldom. */
function vaultSections(): string {
  if (since(sizedAt) < SIZES_MS) return sizes
  sizedAt = now()
  sizes = '—'
  const parts = Object.entries(JSON.parse(stateToInner()) as Record<string, unknown>)
    .map(([name, part]) => [name, Math.floor(JSON.stringify(part ?? null).length / 1024)] as const)
    .filter(([, kb]) => kb > 0).sort(([, a], [, b]) => b - a).slice(0, 8)
  return sizes = `${parts.map(([name, kb]) => `${name} ${kb}`).join(' · ') || '0'} KB`
}

function relaySection(relay: RelayEntry, at: number): Section {
  const both = (read: (channel: RelayChannel) => string | number) => () => `${read(relay.idCh)} / ${read(relay.anonCh)}`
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
      row(t('dbg.relay_ver'), () => report && `${report.ver} · ${report.build}`),
      row(t('dbg.relay_rel'), () => report && `${report.rel_seq}${report.rel_epoch ? ` · e${report.rel_epoch}` : ''}`),
    ],
  }
}

function account(): Section {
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

const age = (at: number | undefined): string => (at ? `${Math.round(since(at) / 1000)} ${t('dbg.sec')}` : '—')

function openChat(): Section {
  const key = state.selected ?? ''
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
        const others = Object.entries(state.contacts).filter(([other]) => other !== key).map(([, c]) => c)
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
      row(t('dbg.voice'), () => {
        const { engine, keepsPitch, rate, errors, last } = voiceFigures()
        return [engine, `preservesPitch ${yes(keepsPitch)}`, `rate ${rate}`, `errors ${errors}`, ...(last ? [last] : [])].join(' · ')
      }),
    ],
  }
}

function surroundings(): Section {
  const modes = ['standalone', 'fullscreen', 'minimal-ui', 'browser']
  const view = window.visualViewport
  return {
    title: t('dbg.env_sect'),
    rows: [
      row('UA', () => navigator.userAgent),
      row(t('dbg.window'), () => `${innerWidth}×${innerHeight} @${devicePixelRatio || 1}`),
      row('screen / vv / docH', () => [
        `${screen.width}×${screen.height}`,
        view ? `${Math.round(view.width)}×${Math.round(view.height)} +${Math.round(view.offsetTop)}` : '—',
        document.documentElement.scrollHeight,
      ].join(' / ')),
      row('safe area', () => `${_safeFit} · ${Object.values(safeInsets()).join(' / ')}`),
      row('display-mode', () => modes.find((mode) => matchMedia(`(display-mode: ${mode})`).matches) ?? '?'),
      row('text scale (fs · os · user · diag)', () => [fsK(), JSON.stringify(fsOs), fsUser() ?? 'sys', JSON.stringify(_fsDiag)].join(' · ')),
    ],
  }
}
