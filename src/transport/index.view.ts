export { netLogAppend, netLogCopy, netLogCopyPaint } from './log.view.ts'
export { joinSettings, type EnginePanel } from './pane.view.ts'
