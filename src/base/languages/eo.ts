import type { Words } from '../text.ts'

/** Esperanto. */
export const eo: Words = {
  'common.close': 'Fermi',
}
