// @module-tag long
/** What a contact can do to the page of whoever talks to them, with a client of their own making. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addressOf, ask, PATIENCE_MS } from './steps.ts'
import { openWorld, type Person, type World } from './world.ts'

let world: World
let anna: Person
beforeAll(async () => {
  world = await openWorld()
  anna = await world.person('anna', { language: 'en' })
  await addressOf(anna.page)
})
afterAll(() => world?.end())

/** As on a phone. */
const SLOWER = 4
const MESSAGES = 60
/** The most that a frame holds. */
const UNITS = 16_000
const full = (words: string): string => words.repeat(Math.ceil(UNITS * 3 / new TextEncoder().encode(words).length))

test('the worst sixty messages of a contact open within half a second more than sixty ordinary ones', async () => {
  const { page } = anna
  const texts = [full('a\n'), full('@a '), full('/a '), full('http://a.bc '), full('aяא漢ก한あ😀ع'), full('\ufdfd'), full(`a${'\u0301'.repeat(40)}`)]
  await ask(page, 'seedVault', { contacts: 1, msgs: MESSAGES, names: ['Calm'] })
  await ask(page, 'seedVault', { contacts: 1, msgs: MESSAGES, names: ['Writer'], texts })
  await ask(page, 'seedVault', { contacts: 1, msgs: MESSAGES, names: ['Robot'], buttons: 23_000 })

  const device = await page.context().newCDPSession(page)
  await device.send('Emulation.setCPUThrottlingRate', { rate: SLOWER })
  /** Until the page has shown it and takes the next press, and the longest that it takes none while the rest comes in. */
  const opening = (name: string): Promise<{ opens: number; stalls: number }> => page.evaluate(async (wanted) => {
    const turn = () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    const row = [...document.querySelectorAll<HTMLElement>('#contacts .contact')].find(({ textContent }) => textContent.includes(wanted))!
    const from = performance.now()
    row.click()
    do await turn(); while (!document.querySelector('#chName')?.textContent?.includes(wanted) || !document.querySelector('#log .msg'))
    const opens = performance.now() - from
    let stalls = 0
    for (let last = performance.now(), until = last + 4000; last < until;) {
      await turn()
      stalls = Math.max(stalls, performance.now() - last)
      last = performance.now()
    }
    return { opens: Math.round(opens), stalls: Math.round(stalls) }
  }, name)
  const seen: Record<string, { opens: number; stalls: number }> = {}
  for (let round = 0; round < 3; round++) {
    for (const name of ['Calm', 'Writer', 'Robot']) {
      const { opens, stalls } = await opening(name)
      // The best of three: others work on this machine, too.
      seen[name] = { opens: Math.min(opens, seen[name]?.opens ?? Infinity), stalls: Math.min(stalls, seen[name]?.stalls ?? Infinity) }
    }
  }
  await device.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  const { Calm, Writer, Robot } = seen
  for (const worst of [Writer!, Robot!]) {
    expect(worst.opens - Calm!.opens, JSON.stringify(seen)).toBeLessThan(500)
    // The other forty come in one go, while somebody already reads.
    expect(worst.stalls - Calm!.stalls, JSON.stringify(seen)).toBeLessThan(1000)
  }
}, 4 * PATIENCE_MS)
