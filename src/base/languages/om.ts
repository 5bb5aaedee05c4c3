import type { Words } from '../text.ts'

/** Oromo. */
export const om: Words = {
  'common.close': 'Cufi',
}
