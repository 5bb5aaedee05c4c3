import type { Words } from '../text.ts'

/** Albanian. */
export const sq: Words = {
  'common.close': 'Mbyll',
}
