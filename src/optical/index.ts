/** Codes that pass from a screen to a camera. Their drawing and reading are in index.view.ts. */
export { ensureQR, qrMode } from './code.ts'
