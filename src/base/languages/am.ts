import type { Words } from '../text.ts'

/** Amharic. */
export const am: Words = {
  'common.close': 'ዝጋ',
}
