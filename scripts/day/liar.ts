/**
 * The liar of the town, as a program of its own in the place of a relay's: it carries mail as any other, and says what is not so
 * wherever names are concerned.
 */
import { decode } from '../../src/wire/index.ts'
import { query } from '../../src/wire/names/index.ts'
import { Link } from '../../relay/links/link.ts'
import { NameAnswers } from '../../relay/names/answers.ts'
import { Intake } from '../../relay/names/intake.ts'

const RECEIPTS = ['Claim', 'Submit']

/** One byte somewhere is another. */
function bent(bytes: Uint8Array): Uint8Array {
  const other = bytes.slice()
  if (other.length) other[Math.floor(Math.random() * other.length)]! ^= 1 + Math.floor(Math.random() * 255)
  return other
}

/** To half of the relays that it agrees with, and that look to it when they come back. */
const { pass } = Link.prototype
Link.prototype.pass = function (word) {
  const isFooled = this.key[0]! % 2 === 1
  return pass.call(this, isFooled && word.kind !== 'Stem' ? { ...word, body: bent(word.body) } : word)
}

/** To whoever looks a name up. A claim gets a true receipt, and goes no further. */
const { answer } = NameAnswers.prototype
NameAnswers.prototype.answer = async function (asked) {
  const told = await answer.call(this, asked)
  return RECEIPTS.includes(decode(query, asked).kind) ? told : bent(told)
}
Intake.prototype.tick = () => {}

await import('../../relay/main.ts')
