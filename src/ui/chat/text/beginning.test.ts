import { expect, test } from 'vitest'
import { beginningOf } from './beginning.ts'

test.each([
  ['a short text stays whole', 'Hello\nyou', 'Hello\nyou'],
  ['sixty lines', 'a\n'.repeat(24_000), `${'a\n'.repeat(59)}a`],
  ['lines by rarer signs', 'a\u2028'.repeat(100), `${'a\u2028'.repeat(59)}a`],
  ['no link is cut in two', `${'word '.repeat(399)}https://zelna.example/a/b`, 'word '.repeat(399).trimEnd()],
  ['no sign is cut in two', `a${'😀'.repeat(2000)}`, `a${'😀'.repeat(999)}`],
])('a bubble shows the beginning of a long text: %s', (_case, text, shown) => expect(beginningOf(text)).toBe(shown))

test('whoever reads on comes to the end of the longest text', () => {
  const text = 'a\n'.repeat(24_000)
  let times = 1
  while (beginningOf(text, times) !== text) times *= 4
  expect(times).toBeLessThanOrEqual(1024)
})
