/** The desktop's web view carries the page's own sockets to the relays, through the shell's network engine. */
import { shell } from '../base/shell.ts'
import type { AlertEngine } from '../lock/index.ts'
import { pageSocket, type ShellEngine } from '../net/index.ts'
import { agree, chosenTransport, nativeSpecs, yggBaked, yggOverlaySpecs, yggTableEntries } from '../transport/index.ts'
import { allowRelays, pushProxy, tableText, tellTable } from './network/calls.ts'
import { tellDebug } from './network/debug.ts'
import { bootProxy, trouble } from './network/guard.ts'

const WINDOWS = 3
const OTHER = 4
/** Above the 15 s in which the engine itself connects. */
const CONNECT_MS = 30_000

/** It outlives the page, which tells it once how things stand. */
let told: Promise<unknown> | undefined
const tellOnce = (): Promise<unknown> => (told ??= Promise.all([agree(chosenTransport()), bootProxy(), tellDebug()]))

export const deskEngine: ShellEngine = {
  platform: shell()?.system === 'windows' ? WINDOWS : OTHER,
  secureOnly: true,
  transport: chosenTransport,
  specs: () => nativeSpecs({ native: false, overlayOn: true }),
  plainWsBlocked: () => false,
  errorHint: () => (trouble === undefined ? 0 : 3),
  exposed: () => trouble !== undefined,
  moved() {},
  openSocket(relay, ephemeral) {
    if (ephemeral) throw new Error('eph transport unavailable')
    if (trouble !== undefined && !relay.ygg && !relay.sosBypass) throw new Error('the proxy is not in force')
    return pageSocket(relay)
  },
  connectMs: () => CONNECT_MS,
  async prepare(urls) {
    await Promise.all([allowRelays(urls), tellTable(), tellOnce()])
  },
}

export const alertEngine: AlertEngine = {
  overlayTable: tableText,
  overlayRelays: (table) => yggOverlaySpecs(yggTableEntries(table ?? yggBaked()), false),
  allow: allowRelays,
  endsWithWipe: false,
  scrub: () => Promise.all([tellTable(''), pushProxy('')]),
}
