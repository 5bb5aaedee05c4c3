import type { Words } from '../text.ts'

/** Greek. */
export const el: Words = {
  'common.close': 'Κλείσιμο',
}
