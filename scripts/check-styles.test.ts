/*
 * Puts slow and quick selectors into one sheet and expects slowRules to give back the slow ones
 * alone, in their order.
 */
import { expect, test } from 'vitest'
import { slowRules } from './check-styles.ts'

test('finds rules that ask every element of the page at each change', () => {
  const slow = ['.row:has(> .icon) > *', 'a, body:has(.modal:not(.a, .b)) :not(#c, .d)', '.x:has(> .a):has(.b) *']
  const quick = ['.row:has(> .icon) > :is(.a, .b)', '.row:not(:has(> *))', '.row:has(> *)', '.row > *', '.a:has(.b), .c > *', '@media (min-width: 9px)']
  // The comment before each rule repeats a slow selector, which would show up in the result if
  // comments were not removed first.
  expect(slowRules([...slow, ...quick].map((rule) => `/* ${slow[0]} {} */ ${rule} { color: red; }`).join('\n'))).toEqual(slow)
})
