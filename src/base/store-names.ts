/**
 * Names of the indexed stores that an account fills. A generation, set on the device, moves the live account to new ones
 * and leaves those of an account that was set aside. It is read once: a start lives in one generation.
 */
import { device } from './device.ts'

let generation: string | undefined
/** For threads of this page, which cannot ask the device themselves. */
export const IDB_GENERATION = (): string => (generation ??= device.get('zelna_idb_gen') ?? '')
const ofGeneration = (name: string): string => (IDB_GENERATION() ? `${name}.${IDB_GENERATION()}` : name)

export const IDB_FILES = (): string => ofGeneration('zelna-files')
export const IDB_ARCH = (): string => ofGeneration('zelna-arch')
export const IDB_NS = (): string => ofGeneration('zelna-names')
