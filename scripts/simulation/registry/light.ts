import type { Work } from '../../../src/wire/names/index.ts'

/** Work that takes a play no time: whether stamps are right is checked all the same. */
export const LIGHT: Work = { memoryKiB: 8, passes: 1, difficulty: 1, preBits: 0 }
