export { netLogAppend, netLogCopy, netLogCopyPaint } from './log.view.ts'
export { shellPane, type EnginePanel, type NetPane } from './pane.view.ts'
