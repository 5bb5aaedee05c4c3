import type { Words } from '../text.ts'

/** Igbo. */
export const ig: Words = {
  'common.close': 'Mechie',
}
