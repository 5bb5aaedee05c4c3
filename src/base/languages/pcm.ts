import type { Words } from '../text.ts'

/** Nigerian Pidgin. */
export const pcm: Words = {
  'common.close': 'Close',
}
