import type { Words } from '../text.ts'

/** Montenegrin, in Latin script. */
export const me: Words = {
  'common.close': 'Zatvori',
}
