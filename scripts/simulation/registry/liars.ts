/** Relays that say something else than they should, by chance: for some minutes each kind of word has a lie of its own. */
import type { RegistryWord } from '../../../relay/links/messages.ts'
import { Chance } from '../clock.ts'
import type { House, Town } from './town.ts'
import { Twister } from './twist.ts'

const PERIOD_MS = 120_000
const MOST_KEPT = 40
const FLOOD = 60

type Body = Extract<RegistryWord, { kind: 'Names' }>
type Manner = (word: Body, to: House, chance: Chance) => readonly Uint8Array[]

export class Liars {
  readonly twister = new Twister()
  /** What others said, by kind: from another relay, or another week. */
  readonly #said = new Map<string, Uint8Array[]>()
  readonly #chance: Chance
  /** Of this story. */
  readonly #seed: number

  constructor(private readonly town: Town, readonly houses: ReadonlySet<House>) {
    this.#chance = town.chance.fork()
    this.#seed = town.chance.word()
    town.says = (from, to, word) => this.#say(from, to, word)
  }

  #say(from: House, to: House, word: RegistryWord): readonly RegistryWord[] {
    if (word.kind === 'Stem') return [word]
    const kind = `${word.kind}${word.kind === 'Names' ? word.body[0] : ''}`
    if (this.#chance.oneIn(150)) this.#keep(kind, word.body)
    if (!this.houses.has(from)) return [word]
    const period = Math.floor(this.town.clock.now / PERIOD_MS)
    const mood = new Chance(this.#seed + from.index * 7919 + period * 104_729 + (kind.charCodeAt(5) || 0) * 31 + kind.length)
    const manner = mood.pick(this.#manners)
    // To everybody the same, or to each something else.
    const chance = mood.oneIn(2) ? mood : this.#chance
    return manner(word as Body, to, chance).map((body) => ({ ...word, body }) as RegistryWord)
  }

  #keep(kind: string, body: Uint8Array): void {
    const known = this.#said.get(kind) ?? []
    known.push(body.slice())
    if (known.length > MOST_KEPT) known.splice(this.#chance.whole(MOST_KEPT), 1)
    this.#said.set(kind, known)
    this.twister.learn(body)
  }

  readonly #honest: Manner = ({ body }) => [body]
  readonly #changed: Manner = ({ body }, _to, chance) => [this.twister.twist(body, chance)]
  readonly #manners: readonly Manner[] = [
    this.#honest, this.#honest, this.#honest, this.#changed, this.#changed, this.#changed,
    // Now and then, so that others go on with what it says.
    ({ body }, _to, chance) => [this.#chance.oneIn(4) ? this.twister.twist(body, chance) : body],
    ({ body }, _to, chance) => [body, this.twister.twist(body, chance)],
    ({ body }, { index }) => ((index + this.#seed) % 3 ? [body] : []),
    ({ body }, { index }) => ((index + this.#seed) % 3 ? [] : [body]),
    () => [],
    ({ body, kind }, _to, chance) => [chance.pick(this.#said.get(kind === 'Names' ? `Names${body[0]}` : kind) ?? [body]), body],
    ({ body }, _to, chance) => (this.#chance.oneIn(20) ? Array.from({ length: FLOOD }, (_, i) => (i % 8 ? body : this.twister.twist(body, chance))) : [body]),
  ]
}
