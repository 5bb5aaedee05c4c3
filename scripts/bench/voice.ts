/** From the press on the microphone to its sheet, and to the first sound that is kept. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { addressOf, openSaved } from '../../test/steps.ts'
import { openWorld } from '../../test/world.ts'
import { buildFiles } from '../deploy.ts'
import { startRelays } from '../relays.ts'
import { heading, median, ms, row } from './table.ts'

const TIMES = 10

/**
 * Both are milliseconds from the same press, so the sound's time includes the sheet's.
 */
interface Delays {
  sheet: number
  sound: number
}

/** In the page: presses, waits for both, and throws the recording away. */
async function press(): Promise<Delays> {
  // This function is carried into the page as text, so it may use nothing from this module except
  // types, which are gone by then.
  const sheet = document.getElementById('voiceModal')!
  // Taken before the click, so that work done inside the click handler counts too.
  const since = performance.now()
  const once = (is: () => boolean): Promise<number> => new Promise((done) => {
    // The condition is looked at immediately and then once a frame, so a time can be late by about
    // one frame.
    const look = (): void => void (is() ? done(performance.now() - since) : requestAnimationFrame(look))
    look()
  })
  document.getElementById('btnRec')!.click()
  // Not awaited yet: both waits have to run side by side, or the sheet's time could not be told
  // from the sound's.
  const shown = once(() => sheet.classList.contains('show'))
  // Without the check for the shown sheet, one that is still closed and not preparing would count
  // as ready.
  const sound = await once(() => sheet.classList.contains('show') && !sheet.classList.contains('preparing'))
  document.getElementById('voiceCancel')!.click()
  // The next press must find the sheet closed, otherwise its wait would be over at once.
  await once(() => !sheet.classList.contains('show'))
  return { sheet: await shown, sound }
}

/** The browser's own part of it. */
async function bare(): Promise<number> {
  const since = performance.now()
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const took = performance.now() - since
  // Stopping the tracks lets go of the microphone, so the next round has to ask for it anew.
  for (const track of stream.getTracks()) track.stop()
  return took
}

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, stop } = await startRelays(join(home, 'relays'), 0)
const world = await openWorld(relays, built)
try {
  const { page } = await world.person('anna')
  // The runner adds this helper to functions, and the page does not have it.
  await page.addInitScript('globalThis.__name = (named) => named')
  await addressOf(page)
  await openSaved(page, world.url)
  const first = await page.evaluate(press)
  const later: Delays[] = []
  const alone: number[] = []
  for (let i = 0; i < TIMES; i++) {
    // The two take turns, so that a busy moment of the machine weighs on both.
    later.push(await page.evaluate(press))
    alone.push(await page.evaluate(bare))
  }
  heading('A voice message, from the press')
  row('to the sheet', ms(median(later.map(({ sheet }) => sheet))), `${ms(first.sheet)} the first time`)
  row('to the first sound that is kept', ms(median(later.map(({ sound }) => sound))), `${ms(first.sound)} the first time; ${ms(median(alone))} to open the microphone alone`)
} finally {
  await world.end().finally(stop)
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
