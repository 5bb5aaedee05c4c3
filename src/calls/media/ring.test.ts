import { expect, test } from 'vitest'
import { PlayoutRing, type RingReport } from './ring.ts'

const QUANTUM = 128

function playing(cfg: { target: number; frame: number; cap: number }) {
  const reports: RingReport[] = []
  const ring = new PlayoutRing(48_000, (report) => reports.push(report), () => 1)
  ring.message({ cfg })
  let at = 0
  const render = (samples: number): number[] => {
    const out: number[] = []
    for (let done = 0; done < samples; done += QUANTUM) {
      const quantum = new Float32Array(QUANTUM)
      ring.render(quantum, at)
      at += QUANTUM
      out.push(...quantum)
    }
    return out
  }
  return { ring, reports, render }
}
const block = (length: number, value: number) => new Float32Array(length).fill(value)

test('sound waits until enough is there, and never piles up', () => {
  const { ring, render, reports } = playing({ target: 5760, frame: 1920, cap: 13_440 })
  ring.message(block(3840, 0.5))
  expect(render(QUANTUM)).toEqual(Array(QUANTUM).fill(0))
  ring.message(block(8160, 0.5))
  ring.message(block(1920, 0.25))
  expect([ring.fill, ring.dropped]).toEqual([13_440, 480])
  ring.message(block(20_000, 0.25))
  expect([ring.fill, ring.dropped]).toEqual([13_440, 480 + 6560 + 13_440])
  render(4800)
  expect(reports).toEqual([{ drop: ring.dropped, at: expect.any(Number) }])
})

test('after a dry spell the sound says how long it was, and comfort noise fills the wait', () => {
  const { ring, render, reports } = playing({ target: 960, frame: 960, cap: 8000 })
  ring.message(block(960, 0.5))
  render(1280)
  render(4480)
  ring.message(block(480, 0.5))
  expect(reports).toEqual([{ under: 1, ms: 100 }])
  ring.message({ comfort: true })
  expect(render(QUANTUM)[0]).toBeCloseTo(0.003)
  ring.message(block(480, 0.5))
  expect(render(QUANTUM)[0]).toBe(0.5)
})

test.each([['quiet', 0.001, 128], ['loud', 0.5, 32]])('what stays behind for a second is left out: %s sound', (_case, value, piece) => {
  const { ring, render } = playing({ target: 960, frame: 960, cap: 24_000 })
  ring.message(block(960 + 3000 + 960, value))
  const second = () => { for (let i = 0; i < 50; i++) { render(1024); ring.message(block(1024, value)) } }
  second()
  const before = ring.dropped
  render(QUANTUM * 8)
  ring.message(block(1024, value))
  expect((ring.dropped - before) % piece).toBe(0)
  for (let i = 0; i < 10; i++) second()
  expect(ring.dropped).toBeGreaterThanOrEqual(2900)
  expect(ring.fill).toBeGreaterThanOrEqual(960)
})
