import { expect, test } from 'vitest'
import { resampler } from './rate.ts'

test('a tone keeps its pitch and has no seams when the browser insists on another rate', () => {
  const tone = (rate: number, at: number): number => Math.sin((2 * Math.PI * 440 * at) / rate)
  const follow = resampler(44_100, 48_000)
  const out: number[] = []
  for (let at = 0; at < 44_100; at += 128) out.push(...follow(Float32Array.from({ length: 128 }, (_, i) => tone(44_100, at + i))))
  expect(out.length).toBeGreaterThan(47_990)
  expect(Math.max(...out.map((sample, at) => Math.abs(sample - tone(48_000, at))))).toBeLessThan(0.002)
})
