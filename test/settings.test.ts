// @module-tag long
import { afterAll, expect, it } from 'vitest'
import { lookAtSettings, openSaved, wired, write, writeNotes } from './steps.ts'
import { openWorld, type World } from './world.ts'

/** More on request: KILLS=20. */
const KILLS = Number(process.env.KILLS ?? 3)
const SWITCHES = { callToggle: 'zelna_calls', autoLoadMediaToggle: 'zelna_autoload_media', sndInChat: 'zelna_sound_inchat', sndSent: 'zelna_sound_sent' }

let world: World
afterAll(() => world?.end())

it(`four settings that were changed in a busy account hold, though the browser is killed a second later, ${KILLS} times`, { timeout: 120_000 + KILLS * 30_000 }, async () => {
  world = await openWorld(1)
  // What the browser itself still knows, before the client has looked.
  const anna = await world.person('anna', { before: [() => Object.assign(globalThis, { known: { ...localStorage } })] })
  await openSaved(anna.page, world.url)
  await writeNotes(anna.page, 300)
  let forgotten = 0
  for (let round = 0; round < KILLS; round++) {
    await write(anna.page, `Round ${round}`)
    await lookAtSettings(anna.page)
    const chosen = await anna.page.evaluate((switches) => Object.fromEntries(Object.entries(switches).map(([id, name]) => {
      const toggle = document.getElementById(id) as HTMLInputElement
      toggle.click()
      return [name, toggle.checked ? '1' : '0']
    })), SWITCHES)
    await new Promise((resolve) => { setTimeout(resolve, 1000) })
    await anna.kill()

    const page = await anna.open()
    await wired(page)
    const names = Object.keys(chosen)
    const [known, held] = await page.evaluate((all) => [(globalThis as unknown as { known: Storage }).known, localStorage].map((store) =>
      Object.fromEntries(all.map((name) => [name, store[name] as string]))), names)
    if (JSON.stringify(known) !== JSON.stringify(chosen)) forgotten++
    expect(held).toEqual(chosen)
    await openSaved(page, world.url)
  }
  console.info(`${KILLS} kills; the browser alone had forgotten settings ${forgotten} times`)
  // Else the test proved nothing.
  expect(forgotten).toBeGreaterThan(0)
})
