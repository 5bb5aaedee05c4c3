import type { Words } from '../text.ts'

/** German. */
export const de: Words = {
  'common.close': 'Schließen',
}
