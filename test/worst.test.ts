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

/** A phone, beside this machine. */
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

  // What the page works, not what the clock says: others work on this machine, too.
  const device = await page.context().newCDPSession(page)
  await device.send('Performance.enable', { timeDomain: 'threadTicks' })
  const workedMs = async (): Promise<number> =>
    (await device.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000 * SLOWER
  /** Until this many messages stand there and the page takes the next press. */
  const shown = (name: string, messages: number): Promise<void> => page.evaluate(async ([wanted, many]) => {
    const turn = () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    do await turn(); while (!document.querySelector('#chName')?.textContent?.includes(wanted) || document.querySelectorAll('#log .msg').length < many)
  }, [name, messages] as const)
  const seen: Record<string, { opens: number; rest: number }> = {}
  for (let round = 0; round < 3; round++) {
    for (const name of ['Calm', 'Writer', 'Robot']) {
      const before = await workedMs()
      await page.locator('#contacts .contact', { hasText: name }).dispatchEvent('click')
      await shown(name, 1)
      const open = await workedMs()
      await shown(name, MESSAGES)
      const whole = await workedMs()
      const { opens, rest } = seen[name] ?? { opens: Infinity, rest: Infinity }
      seen[name] = { opens: Math.min(opens, Math.round(open - before)), rest: Math.min(rest, Math.round(whole - open)) }
    }
  }
  const { Calm, Writer, Robot } = seen
  for (const worst of [Writer!, Robot!]) {
    expect(worst.opens - Calm!.opens, JSON.stringify(seen)).toBeLessThan(500)
    // The other forty come in one go, while somebody already reads.
    expect(worst.rest - Calm!.rest, JSON.stringify(seen)).toBeLessThan(1000)
  }
}, 4 * PATIENCE_MS)
