/** Fetched chunks on their way to the shell, a few at a time: it refuses what comes faster than it can write. */
import { nupNative, type Answer, type Progress } from '../native.ts'
import { Places } from '../../files/index.ts'
import type { Job } from './job.ts'

const NUP_PUT_MAX = 8
const places = new Places(NUP_PUT_MAX)

export const nupPut = (job: Job, bytes: Uint8Array, at: number): Promise<Answer<Progress>> =>
  places.with(async () => (job.stop ? { error: 'stopped' } : nupNative.chunk(bytes, at, job.file)))
