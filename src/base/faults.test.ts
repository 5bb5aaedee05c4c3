import { afterEach, expect, test, vi } from 'vitest'

async function browser(webdriver: boolean) {
  vi.stubGlobal('navigator', { webdriver })
  vi.resetModules()
  return import('./faults.ts')
}
afterEach(() => vi.unstubAllGlobals())

test('a driven browser loses as often as it is told, and then no more', async () => {
  const { chaosOn, ordered, orders, setChaos, sxT } = await browser(true)
  setChaos({ depDropN: 2, rxDrop: 1 })
  orders.__blockDep = 1
  orders.__sx = { probe: 5 }
  expect([chaosOn('depDrop'), chaosOn('depDrop'), chaosOn('depDrop'), chaosOn('rxDrop'), chaosOn('ackDrop')]).toEqual([true, true, false, true, false])
  expect([ordered('__blockDep'), ordered('__blockDep'), sxT('probe', 9), sxT('lookGap', 9)]).toEqual([true, false, 5, 9])
})

test('the same seed fails at the same questions', async () => {
  const { chaosOn, setChaos } = await browser(true)
  const play = (seed?: number) => {
    setChaos({ depDrop: 0.5, ...(seed !== undefined && { seed }) })
    return Array.from({ length: 40 }, () => Number(chaosOn('depDrop'))).join('')
  }
  expect([play(7), play(0)]).toEqual([play(7), play(0x2545f491)])
  expect(play(7)).not.toBe(play(8))
  expect(new Set(play(7)).size).toBe(2)
})

test('nobody else can order a fault', async () => {
  const { chaosOn, ordered, orders, setChaos, sxT } = await browser(false)
  setChaos({ depDrop: 1, depDropN: 1 })
  Object.assign(orders, { __dropAcks: 1, __sx: { probe: 5 } })
  expect([chaosOn('depDrop'), ordered('__dropAcks'), sxT('probe', 9)]).toEqual([false, false, 9])
})
