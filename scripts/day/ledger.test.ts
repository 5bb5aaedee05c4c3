/*
 * Holds the ledger's verdict on one reader, Bert, against a fixed list of sendings, row by row.
 */
import { expect, test } from 'vitest'
import { wrongs, type Sent, type Shown } from './ledger.ts'

/**
 * The time can stay 0, since the verdict takes each sender's order from the list itself.
 */
const said = (by: string, what: string, ...to: string[]): Sent => ({ by, to, what, at: 0 })
/**
 * Four goes to Clara alone, so Bert may lack it but not see it.
 */
const sent = [said('Anna', 'One', 'Bert', 'Clara'), said('Bert', 'Two', 'Anna', 'Clara'), said('Anna', 'Three', 'Bert', 'Clara'), said('Anna', 'Four', 'Clara')]
const seen = (...all: string[]): Shown[] => all.map((what) => ({ what: what.replace('- ', ''), mine: what.startsWith('- ') }))

// A leading '- ' marks Bert's own side. The whole list must match, so One seen twice may not also
// count as wrong order.
test.each([
  ['all of it', ['One', '- Two', 'Three'], []],
  ['all of it, mixed otherwise among the senders', ['- Two', 'One', 'Three'], []],
  ['a text too few', ['One', '- Two'], ['lacks of Anna: Three']],
  ['an own text too few', ['One', 'Three'], ['lacks of Bert: Two']],
  ['a text twice', ['One', '- Two', 'Three', 'One'], ['sees more than once of Anna: One']],
  ['a late text', ['Three', '- Two', 'One'], ['sees in the wrong order of Anna: Three, One']],
  ['a text that was not for him', ['One', '- Two', 'Three', 'Four'], ['sees Four, which nobody sent them']],
  ['the text of another as his own', ['- One', '- Two', 'Three'], ['sees One on the wrong side']],
])('who sees %s is judged so', (_case, shown, found) => expect(wrongs('Bert', sent, seen(...shown))).toEqual(found))
