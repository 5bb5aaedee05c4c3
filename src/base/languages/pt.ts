import type { Words } from '../text.ts'

/** Portuguese. */
export const pt: Words = {
  'common.close': 'Fechar',
}
