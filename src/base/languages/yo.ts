import type { Words } from '../text.ts'

/** Yoruba. */
export const yo: Words = {
  'common.close': 'Ti',
}
