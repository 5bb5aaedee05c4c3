/** The choice that only shells have: which network carries the traffic. Its screens are in index.view.ts. */
export { logView, _netLog, NET_LOG_CAP, netLogPush, netLogRedact, netLogStamp, type LogEvent } from './log.ts'
export { namesLine, plugNamesLine } from './names-line.ts'
export { nativeMigrateServers } from './migrate.ts'
export { chosenTransport, netTransportPersist, netTransportStored } from './mode.ts'
export { nativeSpecs, yggOverlaySpecs } from './specs.ts'
export { agree, answered, modeView, plugModeEngine, type Echo, type ModeEngine } from './switch.ts'
export { effectiveYggRelays, yggBaked, yggTableEntries, yggTableUnpinBaked } from './table.ts'
