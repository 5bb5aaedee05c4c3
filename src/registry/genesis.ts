/** The first block of a network, with which every relay and every page of it begins. */
import { decode } from '../wire/index.ts'
import { BLOCK, decodeWhole, genesis, header, type Genesis, type Header } from '../wire/names/index.ts'
import { chainId, digest, NET, NO_LEAVES, NO_NOTES, paramsHash, tableHash, weekOf } from './hashes.ts'
import { compareKeys } from './buckets.ts'
import { emptyRoot } from './proofs.ts'
import { demand, Refusal } from './refusal.ts'

/**
 * Of the state that all relays hold alike: what its layouts take, how its tree is made, how many names a bucket holds. Whoever changes
 * one of them gives the rules a new number, and only a network that begins anew has them.
 */
export const RULES = 2
export const rulesOf = (genesis: Uint8Array): number => genesis[8] ?? 0

/** Why this version takes no part in the registry of this file, in words for whoever runs it. */
export function foreignRules(genesis: Uint8Array): string | undefined {
  const rules = rulesOf(genesis)
  if (rules > RULES) return 'this version is too old for this registry of names: install the one that the others run'
  if (rules < RULES) return 'this registry of names began by older rules: run the version that its relays run, or begin it anew (npm run genesis -- FILE --from DATA)'
  return undefined
}

const NONE = new Uint8Array(32)

export interface Beginning {
  file: Genesis
  /** Follows from the file: nobody has signed it. */
  block: Header
}

export const bookHash = (book: Uint8Array): Uint8Array => digest('book', book)

export function readGenesis(bytes: Uint8Array): Beginning {
  demand(rulesOf(bytes) === RULES, 'genesis', 'Rules')
  let file: Genesis
  try {
    file = decodeWhole(genesis, bytes)
  } catch {
    throw new Refusal('genesis', 'Malformed')
  }
  const isSorted = file.table.every(({ key }, i) => i === 0 || compareKeys(file.table[i - 1]!.key, key) < 0)
  demand(file.net === NET && file.slot % 3600 === 0 && file.table.length > 0 && isSorted, 'genesis', 'Network')
  // A network that starts over keeps its names and its money.
  const { namesRoot, names, notesRoot, notesSize, encRoot, nullifiersRoot } = file.older
    ? decode(header, file.older)
    : { namesRoot: emptyRoot(), names: 0, notesRoot: NO_NOTES, notesSize: 0, encRoot: NO_LEAVES, nullifiersRoot: NO_LEAVES }
  return {
    file,
    block: {
      version: undefined, net: NET, flags: BLOCK.line | BLOCK.grid, week: weekOf(file.slot), height: 0, number: 0,
      slot: file.slot, parentSlot: 0, chain: chainId(bytes), parent: NONE, table: tableHash(file.table), nextTable: NONE,
      book: bookHash(file.book), namesRoot, names, rest: digest('rest'), params: paramsHash(file), entries: digest('entries'),
      notesRoot, notesSize, encRoot, nullifiersRoot, room: undefined,
    },
  }
}
