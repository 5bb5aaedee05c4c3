/** How the registry hashes, signs and names things. Each use has a word of its own, so nothing made for one serves another. */
import { enc, gConcat, unhex } from '../base/bytes.ts'
import { sha256 } from '../core/index.ts'
import { encode, type Field } from '../wire/index.ts'
import { header, table, work, type Genesis, type Header, type Row } from '../wire/names/index.ts'

/** The network that pages are built for. */
export const NET = 1
/** Seconds: where the registry's own clock begins. */
export const T0 = 1_793_577_600
const WEEK = 604_800
export const LINE_S = 30
export const STEP_S = 5
export const GRID_S = 300

/** Unix weeks: tables and blocks count in them. */
export const weekOf = (time: number): number => Math.floor(time / WEEK)

const words = new Map<string, Uint8Array>()

export function digest(word: string, ...parts: Uint8Array[]): Uint8Array {
  let head = words.get(word)
  if (!head) words.set(word, head = gConcat(enc(`${word}\0`), Uint8Array.of(NET)))
  return sha256(head, ...parts)
}

/** The digest of a value's one encoding. */
export const digestOf = <T>(word: string, field: Field<T>, value: T): Uint8Array => digest(word, encode(field, value))

export const blockId = (value: Header): Uint8Array => digestOf('block', header, value)
export const chainId = (genesisFile: Uint8Array): Uint8Array => digest('chain', genesisFile)
export const tableHash = (rows: readonly Row[]): Uint8Array => digestOf('table', table, [...rows])
export const rowId = ({ key }: { key: Uint8Array }): Uint8Array => digest('row', key)
export const operatorId = (name: string): Uint8Array => digest('operator', enc(name)).subarray(0, 16)
export const paramsHash = ({ claimWork, entryWork, tech, money }: Genesis): Uint8Array =>
  digest('params', encode(work, claimWork), encode(work, entryWork), tech, money)
export const entryId = (frame: Uint8Array): Uint8Array => digest('entry', frame)


/** Roots of the logs of money while nothing stands in them: of notes, and of the others. Written out, since names need no more of money. */
export const NO_NOTES = unhex('21afce36daa1a2d67391072035f4555a85aea7197e5830b128f121aa382770cd')
export const NO_LEAVES = unhex('7458d7e936afb408ecdfabd989c40f714c6c7704897ba4fdc1d4f2e8dae6ada1')
