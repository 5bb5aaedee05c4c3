import type { Words } from '../text.ts'

/** Croatian. */
export const hr: Words = {
  'common.close': 'Zatvori',
}
