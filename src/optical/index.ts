/** Codes that pass from a screen to a camera. Their drawing and reading are in index.view.ts. */
import { sriImport } from '../base/verified.ts'

export { ensureQR } from './code.ts'
export { gunzipBytes, gzipBytes, sha256First8 } from './digest.ts'
export { Decoder } from './fountain/decoder.ts'
export { MAX_PAYLOAD } from './fountain/frame.ts'
export { streamSeconds } from './pace.ts'
export { plugCodes } from './ports.ts'

type Table = typeof import('./disc/zcc1.ts').ZCC1

/** Everything about the disc code. Nothing when it cannot be loaded. */
export const ensureZCC1 = (): Promise<Table | undefined> =>
  sriImport(() => import('./disc/zcc1.ts')).then(({ ZCC1 }) => ZCC1, () => undefined)
