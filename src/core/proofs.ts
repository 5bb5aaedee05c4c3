/**
 * Mailboxes as relays are asked for them: each with a proof of the right to empty it, made for one relay. A poll asks for
 * the same mailboxes every few seconds, so what was derived and signed once is kept: ids, public keys and proofs, all of
 * which relays see anyway, and no secret.
 */
import { exactly, hex } from '../base/bytes.ts'
import { fetchStatement, writeFetchEntry } from '../wire/index.ts'
import { ed25519Sign, sha256 } from './binding.ts'
import { directionSecret, type BoxForm } from './key-schedule.ts'
import { mailboxOf, type Direction, type Mailbox } from './mailboxes.ts'
import { seedOf } from './ratchet.ts'

/** A series of mailboxes that can be emptied. Holds their secrets until `wipe`. */
export interface Boxes {
  /** Names the series in the cache without telling anything of its secrets. */
  readonly name: string
  mailbox(form: BoxForm, number: number | bigint): Mailbox
  wipe(): void
}

/** The mailboxes of one direction of a session, by message counter. Reads the session once. */
export function sessionBoxes(session: Uint8Array, senderSign: Uint8Array, receiverSign: Uint8Array): Boxes {
  const sender = exactly(senderSign, 32, 'sender').slice()
  const receiver = exactly(receiverSign, 32, 'receiver').slice()
  const seed = seedOf(session).slice()
  return series(hex(sha256(seed, sender, receiver)), seed, (form) => directionSecret(seed, form, sender, receiver))
}

/** Mailboxes that nobody writes to, always the same for one key. To a relay they look like a contact who is silent. */
export function decoyBoxes(decoyKey: Uint8Array): Boxes {
  const secret = exactly(decoyKey, 32, 'decoy key').slice()
  return series(hex(sha256(secret)), secret, () => secret)
}

function series(name: string, root: Uint8Array, secretOf: (form: BoxForm) => Uint8Array): Boxes {
  const directions = new Map<BoxForm, Direction>()
  const made = new Map<string, Mailbox>()
  return {
    name,
    mailbox(form, number) {
      let direction = directions.get(form)
      if (!direction) directions.set(form, (direction = { form, secret: secretOf(form) }))
      let mailbox = made.get(`${form} ${number}`)
      if (!mailbox) made.set(`${form} ${number}`, (mailbox = mailboxOf(direction, number)))
      return mailbox
    },
    wipe() {
      root.fill(0)
      for (const { secret } of directions.values()) secret.fill(0)
      for (const { seed } of made.values()) seed.fill(0)
    },
  }
}

interface Known {
  id: Uint8Array
  key: Uint8Array
  /** Entries of fetch requests, by relay key in hex. */
  entries: Map<string, Uint8Array>
}

/** Several windows of every contact: some 4 MB. Those asked for longest ago go first, many at once: finding the oldest one takes long. */
const KNOWN_MAX = 4096
const KNOWN_LEFT = 3584
/** More relays than a pool has: those of an earlier one may go. */
const RELAYS_MAX = 8
const known = new Map<string, Known>()

function look(boxes: Boxes, form: BoxForm, number: number | bigint): Known {
  const name = `${boxes.name} ${form} ${number}`
  let box = known.get(name)
  if (box) {
    known.delete(name)
  } else {
    const { id, key } = boxes.mailbox(form, number)
    box = { id, key, entries: new Map() }
  }
  known.set(name, box)
  if (known.size > KNOWN_MAX) {
    for (const old of known.keys()) {
      if (known.size <= KNOWN_LEFT) break
      known.delete(old)
    }
  }
  return box
}

export const boxId = (boxes: Boxes, form: BoxForm, number: number | bigint): Uint8Array => look(boxes, form, number).id

/** One entry of a fetch request to the relay with this static key. */
export function fetchEntry(boxes: Boxes, form: BoxForm, number: number | bigint, relay: Uint8Array): Uint8Array {
  const { id, key, entries } = look(boxes, form, number)
  const name = hex(relay)
  let entry = entries.get(name)
  if (!entry) {
    const { seed } = boxes.mailbox(form, number)
    const signature = ed25519Sign(seed, key, fetchStatement(id, exactly(relay, 32, 'relay key')))
    entry = writeFetchEntry({ id, key, signature })
    if (entries.size >= RELAYS_MAX) entries.clear()
    entries.set(name, entry)
  }
  return entry
}
