/** What this relay asks for in its weekly roll: that the table of signers fits the file of its network. */
import { bytesEq, hex } from '../../src/base/bytes.ts'
import { ed25519Sign } from '../../src/core/index.ts'
import { compareKeys, entryStatement, tableRow, writeBody } from '../../src/registry/index.ts'
import { decode, encode } from '../../src/wire/index.ts'
import { book, bookRow, decodeWhole, ENTRY, MAX_ROWS, readEntry, row, ROW_SIZE, writeEntry, type BookRow, type Row } from '../../src/wire/names/index.ts'
import type { Keys } from '../keys.ts'
import { siteOf, type Member } from '../links/members.ts'
import { about } from './messages.ts'
import type { Order } from './order.ts'
import type { Peers } from './peers.ts'
import { isChange, type Change, type Members } from './rolls.ts'
import type { State } from './state.ts'

/** After a turn, or a change of the file, they do not all speak at once. */
const WITHIN_S = 45 * 60
const DAY_S = 86_400
/** What is said so long before the next turn is in a final block by then. Whoever is not heard in time has no weight for a week. */
const IN_TIME_S = 5 * 60
/** Bytes of the changes in a roll: a block has to hold it, and some entries beside it. */
const MAX_ROLL = 40_000

export interface WishesHouse {
  state: State
  order: Order
  keys: Keys
  peers: Peers
  /** The network's file, this relay's own line perhaps among the others. */
  members(): readonly Member[]
  /** Where this relay is found. */
  place(): BookRow
  now(): number
  chance(): number
}

export class Wishes {
  #speakAt = 0
  #week = 0
  #isAsking = false

  constructor(private readonly house: WishesHouse) {}

  /** For others, who take it into their rolls. */
  about(): Uint8Array {
    const { keys, place } = this.house
    return encode(about, { voteKey: keys.vote.publicKey, place: encode(bookRow, place()) })
  }

  /** Now and then: speaks where this relay has not yet done so under this table, or its file has changed since. */
  async tick(): Promise<void> {
    const { state, keys, now, chance } = this.house
    const { week, rest } = state
    if (week !== this.#week) {
      this.#week = week
      const left = (week + 1) * 7 * DAY_S - now()
      // Past the turn the next table is a moment away, and will be spoken under.
      this.#speakAt = now() + chance() * (left < 0 ? WITHIN_S : Math.min(WITHIN_S, Math.max(0, left - IN_TIME_S)))
    }
    // The clock may have been ahead.
    this.#speakAt = Math.min(this.#speakAt, now() + WITHIN_S)
    const isSigner = state.rows.some(({ voteKey }) => bytesEq(voteKey, keys.vote.publicKey))
    if (!isSigner || now() < this.#speakAt || this.#isAsking || !state.isWhole) return
    const last = rest.rolls.find(({ signer }) => bytesEq(signer, keys.vote.publicKey))
    const isSaid = last?.week === week
    if (isSaid && now() - last.slot < DAY_S) return
    this.#isAsking = true
    try {
      const body = writeBody(ENTRY.roll, { week, changes: await this.#changes() })
      if (!isSaid || !bytesEq(body, decodeBody(last.frame))) this.#say(body)
      this.#speakAt = now() + WITHIN_S
    } finally {
      this.#isAsking = false
    }
  }

  #say(body: Uint8Array): void {
    const { state, order, keys: { vote } } = this.house
    const signature = ed25519Sign(vote.secret, vote.publicKey, entryStatement(state.chain, ENTRY.roll, body))
    order.give(writeEntry({ type: ENTRY.roll, body, auth: Uint8Array.from([...vote.publicKey, ...signature]) }))
  }

  async #changes(): Promise<Change[]> {
    const { state, keys, peers, members } = this.house
    const others = members().filter(({ key }) => !bytesEq(key, keys.publicKey))
    // Without a file it has no opinion.
    if (!others.length) return []
    const told = await Promise.all(others.map(async (member) => {
      const answer = peers.isLinked(member.key) ? await peers.ask(member.key, { kind: 'About' }) : undefined
      return answer && changeBy(member, answer, state)
    }))
    const named = new Set([keys.publicKey, ...others.map(({ key }) => key)].map(hex))
    const gone = state.rows.filter(({ key }) => !named.has(hex(key)))
    return fitting([...told.filter((change) => change !== undefined), ...gone.map(({ key }): Change => ({ kind: 'Remove', key }))], state.rows)
  }
}

const keyOf = (change: Change): Uint8Array => (change.kind === 'Remove' ? change.key : change.row.key)

/** What a roll holds, and a table: further ones wait for another week. In one order, so that all who ask for much ask for the same. */
function fitting(changes: readonly Change[], rows: readonly Row[]): Change[] {
  const known = new Set(rows.map(({ key }) => hex(key)))
  const sorted = [...changes].sort((a, b) => compareKeys(keyOf(a), keyOf(b)))
  const [old, news] = [true, false].map((isOld) => sorted.filter((change) => known.has(hex(keyOf(change))) === isOld)) as [Change[], Change[]]
  const free = MAX_ROWS - rows.length + old.filter(({ kind }) => kind === 'Remove').length
  let left = MAX_ROLL
  return [...old, ...news.slice(0, free)].filter((change) => (left -= ROW_SIZE + (change.kind === 'Set' ? change.place.length : 0) + 8) >= 0)
}

const decodeBody = (frame: Uint8Array): Uint8Array => readEntry(frame).body

/** Nothing for nonsense: in a roll it would void all the rest, and whoever posts no roll has no part in what names cost. */
function changeBy(member: Member, answer: Uint8Array, members: Members): Change | undefined {
  try {
    const change = changeFor(member, decode(about, answer), members)
    return change && isChange(change) ? change : undefined
  } catch {
    return undefined
  }
}

/** Nothing where the table says so already. */
function changeFor({ key, operator, voteKey: named, line }: Member, { voteKey, place }: { voteKey: Uint8Array; place: Uint8Array }, { rows, book: places }: Members): Change | undefined {
  const at = rows.findIndex((row) => bytesEq(row.key, key))
  const known = rows[at]
  // A file without words for operators leaves them as they are.
  const wanted: Row = { ...tableRow({ key, voteKey, operator: operator ?? hex(key) }), ...(known && !operator && { operator: known.operator }) }
  const told = decodeWhole(bookRow, place)
  // Its operator told the others by which key it votes and where it is: it may not say later that it is somebody else.
  const isOther = (named && !bytesEq(named, voteKey)) || told.addresses.some(({ host }) => host !== siteOf(line).host)
  if (isOther || !bytesEq(told.key, key)) return undefined
  const isKnown = known && bytesEq(encode(row, { ...known, weight: 0, flags: 0 }), encode(row, wanted)) && bytesEq(encode(bookRow, decodeWhole(book, places)[at]!), place)
  return isKnown ? undefined : { kind: 'Set', row: wanted, place: place.slice() }
}
