/** The desktop's web view carries the page's own sockets to the relays, through the shell's network engine. */
import { shell } from '../base/shell.ts'
import type { AlertEngine } from '../lock/index.ts'
import { pageSocket, type RelaySocket, type ShellEngine } from '../net/index.ts'
import { agree, chosenTransport, nativeSpecs, yggBaked, yggOverlaySpecs, yggTableEntries } from '../transport/index.ts'
import { allowRelays, bounded, forgetNetwork, tableText, tellTable } from './network/calls.ts'
import { tellDebug } from './network/debug.ts'
import { askAboutProxy, bootProxy, trouble } from './network/guard.ts'

const WINDOWS = 3
const OTHER = 4
/** Above the 15 s in which the engine itself connects; a separate socket first needs a node of its own. */
const CONNECT_MS = 30_000
const APART_CONNECT_MS = 45_000
const LET_PASS_MS = 800

/** Sockets of a profile that shares nothing with the page's own: what asks about names is tied to nobody. */
interface Separate {
  v: number
  open(address: string): RelaySocket
}
function separate(): Separate | undefined {
  const offered = (globalThis as { __zelnaEph?: Partial<Separate> }).__zelnaEph
  return offered?.v === 1 && offered.open ? (offered as Separate) : undefined
}

let told: Promise<unknown> | undefined
/**
 * It outlives the page, which tells it once how things stand: as soon as the secret of this device opens the proxy, and before
 * any password is taken. The emergency one calls for help on the spot.
 */
export const tellEngine = (): Promise<unknown> => (told ??= Promise.all([agree(chosenTransport()), bootProxy(), tellTable(), tellDebug()]))

export const deskEngine: ShellEngine = {
  platform: shell()?.system === 'windows' ? WINDOWS : OTHER,
  secureOnly: true,
  transport: chosenTransport,
  specs: () => nativeSpecs({ native: false, overlayOn: true }),
  plainWsBlocked: () => false,
  errorHint: () => (trouble === undefined ? 0 : 3),
  exposed: () => trouble !== undefined,
  // It keeps a log of its own.
  log() {},
  isolates: () => separate() !== undefined,
  openSocket(relay, ephemeral) {
    const apart = ephemeral ? separate() : undefined
    if (ephemeral && !apart) throw new Error('eph transport unavailable')
    if (trouble !== undefined && !relay.ygg && !relay.sosBypass) throw new Error('the proxy is not in force')
    return apart ? apart.open(relay.dial || relay.url) : pageSocket(relay)
  },
  connectMs: (isApart) => (isApart ? APART_CONNECT_MS : CONNECT_MS),
  async prepare(urls) {
    await Promise.all([allowRelays(urls), tellTable(), tellEngine()])
    askAboutProxy()
  },
}

export const alertEngine: AlertEngine = {
  overlayTable: tableText,
  overlayRelays: (table) => yggOverlaySpecs(yggTableEntries(table ?? yggBaked()), false),
  letPass: (ms) => bounded('zelna_net_sos_bypass', { ms }, LET_PASS_MS),
  allow: (urls) => Promise.all([allowRelays(urls), tellEngine()]),
  scrub: forgetNetwork,
}
