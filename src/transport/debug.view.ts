/** The choice of the network, the overlay's table and the log, for whoever looks inside. */
import { device } from '../base/device.ts'
import { shell } from '../base/shell.ts'
import { netTransport, netTransportPlatform, type NetTransport } from '../net/index.ts'
import { _netLog, netLogPush, netLogRedact } from './log.ts'
import { nativeMigrateServers } from './migrate.ts'
import { answered, setNetTransport } from './switch.ts'
import { parseYggLine, yggTableEntries } from './table.ts'

function engineAnswer() {
  if (!answered) return null
  const { req, ok, wire = '', err = '', pageOnly = false, at } = answered
  return { req, ok, wire, err, pageOnly, at }
}

export const open = {
  netEngine: engineAnswer,
  netLog: () => _netLog.map((event) => ({ ...event, m: netLogRedact(event.m) })),
  yggTable: (text?: string) => yggTableEntries(text).map(({ id, overlay, cert, certSrc, err }) => ({ id, overlay, cert, certSrc, err })),
  parseYggLine,
}

export const driven = {
  async setNetTransport(mode: NetTransport) {
    // Only a shell has a choice.
    if (netTransportPlatform()) await setNetTransport(mode)
    return { mode: netTransport(), engine: engineAnswer() }
  },
  netLogPush,
  nativeMigrate() {
    if (shell()?.platform === 'android') nativeMigrateServers()
    return device.get('zelna_servers')
  },
}
