/** Relays that say something else than they should, by chance: for some minutes each kind of word has a lie of its own. */
import { MAX_BODY, type RegistryWord } from '../../../relay/links/messages.ts'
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
  /** What others asked a liar, by asker and number. */
  readonly #asked = new Map<string, string>()
  readonly #chance: Chance
  /** Of a word to everybody: what it became for the first of them. */
  readonly #twisted = new WeakMap<Uint8Array, Uint8Array>()
  /** Of this story. */
  readonly #seed: number

  constructor(private readonly town: Town, readonly houses: ReadonlySet<House>) {
    this.#chance = town.chance.fork()
    this.#seed = town.chance.word()
    town.says = (from, to, word) => this.#say(from, to, word)
  }

  #say(from: House, to: House, word: RegistryWord): readonly RegistryWord[] {
    if (word.kind === 'Stem') return [word]
    const kind = this.#kindOf(from, to, word)
    if (this.#chance.oneIn(20)) this.#keep(kind, word.body)
    if (!this.houses.has(from)) return [word]
    const period = Math.floor(this.town.clock.now / PERIOD_MS)
    const mood = new Chance(this.#seed + from.index * 7919 + period * 104_729 + Number(kind.replace(/\D/g, '')) * 31 + kind.length)
    // Most answers are asked for once a week, or once after a start.
    const manner = word.kind === 'Back' && !mood.oneIn(3) ? this.#changed : mood.pick(this.#manners)
    // To everybody the same, or to each something else.
    const chance = mood.oneIn(word.kind === 'Back' ? 6 : 3) ? this.#chance : mood
    return manner(word as Body, to, chance).flatMap((body) => (body.length > MAX_BODY - 16 ? [] : [{ ...word, body } as RegistryWord]))
  }

  /** An answer is of the kind of its question. */
  #kindOf(from: House, to: House, word: Body | Extract<RegistryWord, { kind: 'Back' }>): string {
    if (word.kind === 'Back') return `Back${this.#asked.get(`${to.index} ${from.index} ${word.number}`) ?? ''}`
    if (word.number && this.houses.has(to)) this.#asked.set(`${from.index} ${to.index} ${word.number}`, `${word.body[0]}`)
    return `Names${word.body[0]}`
  }

  #keep(kind: string, body: Uint8Array): void {
    const known = this.#said.get(kind) ?? []
    known.push(body.slice())
    if (known.length > MOST_KEPT) known.splice(this.#chance.whole(MOST_KEPT), 1)
    this.#said.set(kind, known)
    if (this.#chance.oneIn(8)) this.twister.learn(body)
  }

  #twist(body: Uint8Array, chance: Chance): Uint8Array {
    if (chance === this.#chance) return this.twister.twist(body, chance)
    const known = this.#twisted.get(body) ?? this.twister.twist(body, chance)
    this.#twisted.set(body, known)
    return known
  }

  readonly #honest: Manner = ({ body }) => [body]
  readonly #changed: Manner = ({ body }, _to, chance) => [this.#twist(body, chance)]
  /** So that it counts for the others. */
  readonly #changedForFew: Manner = ({ body }, { index }, chance) => [(index + this.#seed) % 4 ? body : this.#twist(body, chance)]
  /** Beside its own word, what others said of something else. */
  readonly #repeats: Manner = ({ body, kind }, _to, chance) => {
    const said = [...this.#said].flatMap(([name, bodies]) => (name.startsWith('Names') ? [bodies] : []))
    return kind === 'Names' && said.length ? [body, ...[1, 2, 3].map(() => this.#chance.pick(chance.pick(said)))] : [body]
  }
  readonly #manners: readonly Manner[] = [
    this.#honest, this.#honest, this.#changed, this.#changed, this.#changed,
    // Now and then, so that others go on with what it says.
    ({ body }, _to, chance) => [this.#chance.oneIn(4) ? this.#twist(body, chance) : body],
    this.#changedForFew, this.#changedForFew, this.#changedForFew,
    ({ body }, _to, chance) => [body, this.#twist(body, chance)],
    ({ body }, { index }) => ((index + this.#seed) % 3 ? [body] : []),
    ({ body }, { index }) => ((index + this.#seed) % 3 ? [] : [body]),
    () => [],
    ({ body, kind }, _to, chance) => [chance.pick(this.#said.get(kind === 'Names' ? `Names${body[0]}` : kind) ?? [body]), body],
    ({ body }, _to, chance) => (this.#chance.oneIn(20) ? Array.from({ length: FLOOD }, (_, i) => (i % 8 ? body : this.twister.twist(body, chance))) : [body]),
    this.#repeats, this.#repeats, this.#repeats,
  ]
}
