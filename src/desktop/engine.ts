/** The desktop's web view carries the page's own sockets to the relays, through the shell's network engine. */
import { shell } from '../base/shell.ts'
import { pageSocket, type ShellEngine } from '../net/index.ts'

const WINDOWS = 3
const OTHER = 4
/** Above the 15 s in which the engine itself connects. */
const CONNECT_MS = 30_000

export const deskEngine: ShellEngine = {
  platform: shell()?.system === 'windows' ? WINDOWS : OTHER,
  secureOnly: true,
  transport: () => 'clearnet',
  specs: () => [],
  plainWsBlocked: () => false,
  errorHint: () => 0,
  exposed: () => false,
  moved() {},
  openSocket(relay, ephemeral) {
    if (ephemeral) throw new Error('eph transport unavailable')
    return pageSocket(relay)
  },
  connectMs: () => CONNECT_MS,
  prepare: async () => {},
}
