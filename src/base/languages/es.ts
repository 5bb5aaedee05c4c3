import type { Words } from '../text.ts'

/** Spanish. */
export const es: Words = {
  'common.close': 'Cerrar',
}
