import type { Words } from '../text.ts'

/** Italian. */
export const it: Words = {
  'common.close': 'Chiudi',
}
