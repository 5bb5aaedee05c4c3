import type { Words } from '../text.ts'

/** Swahili. */
export const sw: Words = {
  'common.close': 'Funga',
}
