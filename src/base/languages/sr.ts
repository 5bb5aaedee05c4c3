import type { Words } from '../text.ts'

/** Serbian, in Latin script. */
export const sr: Words = {
  'common.close': 'Zatvori',
}
