import type { Words } from '../text.ts'

/** Hausa. */
export const ha: Words = {
  'common.close': 'Rufe',
}
