/**
 * Mail at relays that are none of the person's own: marks that ask to keep it longer, and what older relays still hold. Whoever
 * knows this device's address never sees which mailboxes it asks about, nor does anybody who belongs to one that does.
 */
import { messageOf } from '../../base/errors.ts'
import { MINUTE_MS, since } from '../../base/time.ts'
import type { CatalogueRow, MailStem } from '../../messaging/index.ts'
import { relays } from '../../net/index.ts'
import { encode } from '../../wire/index.ts'
import { CODE, query } from '../../wire/names/index.ts'
import { isApart, Trouble, type Place, type WayOut } from './index.ts'

const LEARN_MS = 10 * MINUTE_MS

const asMail = (request: Uint8Array) => (): Uint8Array => encode(query, { kind: 'Mail', request })
const rowOf = ({ key, operator, level }: Place): CatalogueRow => ({ relay_pub: key, group: operator.slice(0, 16), level })

/** Whoever has no time just now still serves mail: the next moment may be a better one. */
function notBusy(answer: Uint8Array): Uint8Array {
  if (answer.length === 2 && answer[1] === CODE.busy) throw new Trouble('busy')
  return answer
}

export class FarMail implements MailStem {
  readonly #road: WayOut
  readonly #places: () => readonly Place[]
  #learntAt = -Infinity

  constructor(road: WayOut, places: () => readonly Place[]) {
    this.#road = road
    this.#places = places
  }

  async mark(request: Uint8Array, avoid: readonly string[], wanted: () => boolean): Promise<{ answer: Uint8Array; relay: string }> {
    const used = this.#places().filter(({ key }) => avoid.includes(key))
    const far = new Set(this.#far().filter((place) => isApart(place, used)))
    const { answer, from } = await this.#road.ask(asMail(request), {
      avoid: this.#places().filter((place) => !far.has(place)).map(({ id }) => id), wanted, once: true,
    }, notBusy)
    return { answer, relay: this.#road.reach.byId(from)!.key }
  }

  async call(relay: string, request: Uint8Array): Promise<Uint8Array> {
    const place = this.#far().find(({ key }) => key === relay)
    if (!place) throw new Trouble('relays', 'near, or none of the registry')
    return (await this.#road.ask(asMail(request), { to: place.id, once: true }, notBusy)).answer
  }

  elders(): CatalogueRow[] {
    if (since(this.#learntAt) > LEARN_MS) {
      this.#learntAt = Date.now()
      this.#road.learnKeys().catch((error: unknown) => console.info('Zelna: names: no keys of far relays:', messageOf(error)))
    }
    return this.#far().filter(({ id }) => this.#road.reach.isKnown(id)).map(rowOf)
  }

  catalogue(): CatalogueRow[] {
    return this.#places().map(rowOf)
  }

  /** Apart from every relay of the pool, also one that is down: it was asked a minute ago. */
  #far(): Place[] {
    const near = relays.flatMap(({ key }) => this.#road.reach.placeOf(key) ?? [])
    return this.#places().filter((place) => isApart(place, near))
  }
}
