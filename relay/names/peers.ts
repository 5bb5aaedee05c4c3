/**
 * Words between the relays of a registry. None is answered on the line that it came by, where whatever is slow would stand
 * before a call: an answer is a word of its own, on the way back.
 */
import { bytesEq } from '../../src/base/bytes.ts'
import { WireError } from '../../src/wire/index.ts'
import type { RegistryWord } from '../links/messages.ts'
import { readMessage, writeMessage, type Message } from './messages.ts'

/** A client that waits for an answer gives up after 15 seconds, and blames whoever stands in between. */
const ANSWER_MS = 9000
/** Answers that are being made. */
const MAX_UNDER_WAY = 2000

/** The link to another relay, by its key. */
export type Reach = (key: Uint8Array) => { pass(word: RegistryWord): boolean } | undefined

/** What this relay does about what it is told and asked. Nothing: it is never answered. */
export interface Ears {
  cell(cell: Uint8Array, from: Uint8Array): Promise<Uint8Array | undefined>
  heard(message: Message, from: Uint8Array): Promise<Uint8Array | undefined> | undefined
}

export class Peers {
  #number = 0
  #underWay = 0
  readonly #asked = new Map<number, { to: Uint8Array; done: (answer?: Uint8Array) => void }>()
  ears: Ears | undefined

  constructor(private readonly reach: Reach) {}

  isLinked(to: Uint8Array): boolean {
    return this.reach(to) !== undefined
  }

  /** Lost when the link is down. */
  tell(to: Uint8Array, message: Message): void {
    this.reach(to)?.pass({ kind: 'Names', number: 0, body: writeMessage(message) })
  }

  /** The same to many: it is written once. */
  tellAll(to: readonly Uint8Array[], message: Message): void {
    const body = writeMessage(message)
    for (const key of to) this.reach(key)?.pass({ kind: 'Names', number: 0, body })
  }

  /** Nothing when no answer comes in time. */
  ask(to: Uint8Array, message: Message, ms = ANSWER_MS): Promise<Uint8Array | undefined> {
    return this.#ask(to, (number) => ({ kind: 'Names', number, body: writeMessage(message) }), ms)
  }

  cell(to: Uint8Array, cell: Uint8Array): Promise<Uint8Array | undefined> {
    return this.#ask(to, (number) => ({ kind: 'Stem', number, cell }), ANSWER_MS)
  }

  #ask(to: Uint8Array, word: (number: number) => RegistryWord, ms: number): Promise<Uint8Array | undefined> {
    return new Promise((resolve) => {
      const number = ++this.#number
      const done = (answer?: Uint8Array) => {
        clearTimeout(timer)
        this.#asked.delete(number)
        resolve(answer)
      }
      const timer = setTimeout(done, ms)
      this.#asked.set(number, { to: to.slice(), done })
      if (!this.reach(to)?.pass(word(number))) done()
    })
  }

  /** `word` lies in memory that is wiped when this returns. */
  heard(word: RegistryWord, from: Uint8Array): void {
    if (word.kind === 'Back') {
      const asked = this.#asked.get(word.number)
      if (asked && bytesEq(asked.to, from)) asked.done(word.body.slice())
      return
    }
    if (this.#underWay >= MAX_UNDER_WAY) return
    const { number } = word
    const answer = word.kind === 'Stem' ? this.ears?.cell(word.cell.slice(), from) : this.#hear(word.body.slice(), from)
    if (!answer) return
    this.#underWay++
    // Whoever waits and hears nothing asks another relay.
    void answer.then((answer) => {
      if (answer && number) this.reach(from)?.pass({ kind: 'Back', number, body: answer })
    }).catch(() => {}).finally(() => this.#underWay--)
  }

  #hear(body: Uint8Array, from: Uint8Array): Promise<Uint8Array | undefined> | undefined {
    try {
      return this.ears?.heard(readMessage(body), from)
    } catch (error) {
      // A relay of a newer build may know more words.
      if (error instanceof WireError) return undefined
      throw error
    }
  }
}
