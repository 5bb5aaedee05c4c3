/** For whoever has to find out why a device behaves oddly. Loaded when it is first opened. */
export { openDebugPanel } from './panel.view.ts'
