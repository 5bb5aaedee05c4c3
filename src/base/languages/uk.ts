import type { Words } from '../text.ts'

/** Ukrainian. */
export const uk: Words = {
  'common.close': 'Закрити',
}
