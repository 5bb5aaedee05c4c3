/** The core's part of files by mail, under its own names. A core without it sends no files. */
import * as core from '../../core/index.ts'

export interface File2Hash { update(data: Uint8Array): void; finish(): Uint8Array; free(): void }
export interface File2Answer { served: boolean; more: boolean; next(): Uint8Array; places(): Uint8Array; len: number; raw(i: number): Uint8Array | undefined; surge: number; free(): void }
export interface File2Chunk { index(): number; data(): Uint8Array; free(): void }
export interface File2Out {
  export(): Uint8Array; fid(): string; n(): number; boxes(): number; mailbox(b: number): Uint8Array; room(i: number): boolean
  chunk(i: number, data: Uint8Array, now: number): Uint8Array; redate(): void; bornD(b: number): number; sealedIn(b: number): number
  link(group: boolean): Uint8Array; holdBits(b: number): number
  request(b: number, relay: Uint8Array, mode: number, after: Uint8Array): Uint8Array
  answer(b: number, resp: Uint8Array, mode: number, after: Uint8Array): File2Answer
  erase(b: number): Uint8Array; free(): void
}
export interface File2In {
  fid(): string; n(): number; size(): number; boxes(): number; hash(): Uint8Array; mailbox(b: number): Uint8Array
  request(b: number, relay: Uint8Array, mode: number, after: Uint8Array): Uint8Array
  answer(b: number, resp: Uint8Array, mode: number, after: Uint8Array): File2Answer
  open(env: Uint8Array): File2Chunk; erase(b: number): Uint8Array; free(): void
}

interface FileCore {
  File2Hash: new () => File2Hash
  File2Out: { restore(state: Uint8Array): File2Out }
  File2In: new (link: Uint8Array) => File2In
  file2_new(size: number, hash: Uint8Array): File2Out
  file2_max(): number
  file2_chunk_data(): number
  file2_box_chunks(): number
  file2_chunks(size: number): number
}
const offered = core as unknown as Partial<FileCore>
export const carriesFiles = !!offered.file2_new
export const {
  File2Hash, File2Out, File2In, file2_new, file2_max, file2_chunk_data, file2_box_chunks = () => 1000, file2_chunks,
} = offered as FileCore
