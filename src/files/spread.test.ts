import { beforeEach, expect, test, vi } from 'vitest'
import { relays, type RelayEntry } from '../net/index.ts'
import { fetchPieces, type Missing } from './spread.ts'

const COUNT = 30
let asked: Record<string, number[]>
beforeEach(() => {
  asked = {}
  relays.splice(0, relays.length, ...[1, 2, 3, 4, 5].map((n) => ({ url: `r${n}`, anonCh: { ready: () => true } }) as unknown as RelayEntry))
})

async function fetched(answer: (url: string, at: number) => Uint8Array | Missing | Promise<never>, name = 'blob') {
  const pieces: number[] = []
  const why = await fetchPieces({
    name,
    count: COUNT,
    async ask({ url }, at) {
      ;(asked[url] ??= []).push(at)
      return answer(url, at)
    },
    take: (at, piece) => void (pieces[at] = piece[0]!),
  })
  return why ?? pieces
}
const all = Array.from({ length: COUNT }, (_, at) => at)
const whole = (_: string, at: number) => Uint8Array.of(at)

test('three relays share a blob evenly, and the others hear nothing of it', async () => {
  expect(await fetched(whole)).toEqual(all)
  expect(Object.values(asked).map(({ length }) => length)).toEqual([10, 10, 10])
})

test('what one lost another gives, and whoever lost much is hardly asked any more', async () => {
  const empty = new Set<string>()
  const answer = (url: string, at: number) => {
    if (!empty.size) empty.add(url)
    return empty.has(url) ? 'missing' : whole(url, at)
  }
  expect(await fetched(answer)).toEqual(all)
  expect(asked[[...empty][0]!]!.length).toBeLessThan(6)
})

test('one that never answers costs some seconds, not the blob', async () => {
  vi.useFakeTimers()
  let silent = ''
  const fetching = fetched((url, at) => ((silent ||= url) === url ? new Promise<never>(() => {}) : whole(url, at)))
  await vi.advanceTimersByTimeAsync(5000)
  vi.useRealTimers()
  expect(await fetching).toEqual(all)
})

test('gone is said only when everybody who is there lacks it', async () => {
  expect(await fetched(() => 'missing')).toBe('missing')
  expect(Object.keys(asked)).toHaveLength(5)
  expect(await fetched((url) => (url === 'r2' ? 'damaged' : 'missing'), 'other')).toBe('damaged')
})
