import type { Words } from '../text.ts'

/** Turkish. */
export const tr: Words = {
  'common.close': 'Kapat',
}
