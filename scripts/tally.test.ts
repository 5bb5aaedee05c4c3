import { expect, test } from 'vitest'
import { settle, toRepeat, type Outcome } from './tally.ts'

const outcome = (file: string, failed = 0, hurried = true): Outcome => ({ file, hurried, passed: 3 - failed, failed })

test('a journey gets a second try, alone, and what passes then is counted and named', () => {
  const first = { files: [outcome('calls', 1), outcome('groups', 2), outcome('page')], stray: 0 }
  expect(toRepeat(first)).toEqual(['calls', 'groups'])
  expect(settle(first, { files: [outcome('calls'), outcome('groups', 1)], stray: 0 })).toEqual({ passed: 8, failed: 1, onlyAlone: ['calls'] })
})

test('nothing else does: not a unit test, not a stray error, not six journeys at once', () => {
  const first = { files: [outcome('bytes', 1, false), outcome('page')], stray: 1 }
  expect([toRepeat(first), settle(first)]).toEqual([[], { passed: 5, failed: 2, onlyAlone: [] }])
  expect(toRepeat({ files: Array.from({ length: 6 }, (_, at) => outcome(`journey ${at}`, 1)), stray: 0 })).toEqual([])
})

test('a second try that never came to an end changes nothing', () => {
  const first = { files: [outcome('calls', 1)], stray: 0 }
  expect(settle(first, { files: [], stray: 1 })).toEqual({ passed: 2, failed: 2, onlyAlone: [] })
})
