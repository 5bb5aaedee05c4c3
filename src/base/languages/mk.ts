import type { Words } from '../text.ts'

/** Macedonian. */
export const mk: Words = {
  'common.close': 'Затвори',
}
