import { blocksIn } from './fountain/frame.ts'

/** Slow enough for a phone to see each code whole. */
export const FRAME_MS = 125
const LEAST_S = 3

/** How long a stream takes when the camera misses nothing. */
export const streamSeconds = (bytes: number): number => Math.max(LEAST_S, Math.round((blocksIn(bytes) * FRAME_MS) / 1000))
