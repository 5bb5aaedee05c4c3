import type { Words } from '../text.ts'

/** French. */
export const fr: Words = {
  'common.close': 'Fermer',
}
