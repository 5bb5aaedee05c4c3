/** What presses feel like with an account of some years on a phone: `npm run bench use`. */
import { mkdtempSync, rmSync } from 'node:fs'
import { loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sleep } from '../../src/base/time.ts'
import { ORDINARY } from '../../test/chromium.ts'
import { write } from '../../test/steps.ts'
import { openWorld, PHONE } from '../../test/world.ts'
import { buildFiles } from '../deploy.ts'
import { startRelays } from '../relays.ts'
import { moveIn, PHOTOS, slowDown, SLOWER } from './old.ts'
import { heading, median, ms, row } from './table.ts'

const STARTS = 3
const PAUSE_MS = 1200
const CHATS = 8
const TEXTS = 6
const STALL_MS = 5000

/**
 * WATCH puts both functions into the page. These types only let the callbacks below call them.
 */
declare global {
  interface Window {
    /** From the press until the screen shows what it brings. */
    took(act: () => void, shown: () => boolean): Promise<number>
    /** The first moment since the lists are there from which on a press is answered at once. */
    free(): Promise<[listed: number, free: number]>
  }
}

/** As text: the runner adds helpers to functions, and the page does not have them. */
const WATCH = `
  const long = []
  new PerformanceObserver((list) => long.push(...list.getEntries())).observe({ type: 'longtask', buffered: true })
  const painted = (then) => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = then
    port2.postMessage(0)
  })
  window.took = (act, shown) => new Promise((done) => {
    const from = performance.now()
    act()
    const look = () => painted(() => shown() ? done(performance.now() - from) : look())
    look()
  })
  let listed
  const look = () => painted(() => {
    const splash = document.getElementById('bootSplash')
    if (document.getElementById('contacts')?.childElementCount && (!splash || splash.style.opacity === '0')) listed = performance.now()
    else look()
  })
  look()
  window.free = () => new Promise((done) => {
    const ask = () => {
      let free = listed
      for (const { startTime, duration } of long) if (duration >= 100 && startTime + duration > free && startTime < free + 500) free = startTime + duration
      if (listed && (performance.now() > free + 1500 || free > listed + 20000)) done([listed, free])
      else setTimeout(ask, 300)
    }
    ask()
  })
`

/** The chat at this place of the list, until its newest texts are painted. */
const openChat = (page: Page, place: number): Promise<number> => page.evaluate((at) => {
  const chat = document.querySelectorAll<HTMLElement>('#contacts .contact')[at]!
  // The newest message is remembered before the press and compared as an element, not by its text.
  // If no chat was open it is null, and then the first message that has a width counts.
  const last = document.querySelector('#log .msg:last-of-type')
  return window.took(() => chat.click(), () => {
    const now = document.querySelector('#log .msg:last-of-type')
    return !!now && now !== last && now.getBoundingClientRect().width > 0
  })
}, place)

/**
 * The way back counts as done when the app has lost its class and a frame has been painted after
 * that.
 */
const back = (page: Page): Promise<number> => page.evaluate(() =>
  window.took(() => document.getElementById('chBack')!.click(), () => !document.getElementById('app')!.classList.contains('chatopen')))

const say = (page: Page, text: string): Promise<number> => page.evaluate((words) => window.took(() => {
  // Setting the value from a script fires no event, so the input event is sent by hand before
  // Enter. The key event bubbles, so that listeners further up receive it too.
  const field = document.querySelector<HTMLTextAreaElement>('#text')!
  field.value = words
  field.dispatchEvent(new Event('input'))
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
}, () => document.querySelector('#log .msg:last-of-type')!.textContent.includes(words)), text)

/** How many of a chat's photos are shown although the page stood still while they were opened. */
async function photosAfterStall(page: Page): Promise<number> {
  // The click and the stall are started inside the page, so no round trip to the runner lies
  // between them. The callback returns at once and does not wait for the timer.
  await page.locator('#contacts .contact', { hasText: PHOTOS.chat }).first().evaluate((chat, stall) => {
    ;(chat as HTMLElement).click()
    setTimeout(() => {
      // An empty loop holds the page's thread for the whole stall: no event, timer or finished
      // load is handled until it ends.
      for (const until = performance.now() + stall; performance.now() < until;);
    }, 300)
  }, STALL_MS)
  // This covers the 300 ms before the stall, the stall itself and almost 5 seconds in which the
  // page can catch up.
  await sleep(STALL_MS + 5000)
  // Those out of sight come when somebody looks.
  for (const photo of await page.locator('#log .msg:is(:has(.fpic), :has(.fmeta))').all()) {
    await photo.scrollIntoViewIfNeeded()
    await sleep(500)
  }
  // An image that has not loaded, or failed to, has a natural width of 0 and is not counted.
  return page.locator('#log .fimg').evaluateAll((all) => all.filter((image) => (image as HTMLImageElement).naturalWidth > 0).length)
}

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, stop } = await startRelays(join(home, 'relays'), 0)
const world = await openWorld(relays, built)
try {
  // WATCH goes in before the page's own scripts, so that it sees the lists appear. It looks after
  // a frame callback and one more message, by which time that frame has normally been painted.
  const owner = await world.person('owner', { size: PHONE, before: [WATCH], flags: ORDINARY })
  await owner.page.waitForSelector('#contacts', { state: 'attached' })
  await sleep(5000)
  await moveIn(owner.page, world.url)
  // This first start with the account moved in is not measured, and it runs before the processor
  // is slowed.
  await owner.page.goto(world.url)
  await slowDown(owner.page)
  heading(`Daily use with 300 chats and a year behind them, the processor slowed ${SLOWER} times (${loadavg()[0]!.toFixed(0)} processes at work)`)
  const listed: number[] = []
  const free: number[] = []
  for (let at = 0; at < STARTS; at++) {
    await owner.page.goto(world.url)
    // Both times count from the start of this page load. Free begins at listed, and a task of at
    // least 100 ms moves it to its end if it starts less than 500 ms after it. Listed at 2000, a
    // task from 2300 to 2700 and one from 3100 to 3250 give 3250, while one at 3900 comes too late
    // to count. The answer comes after 1500 ms without a further move, or once free is over 20
    // seconds behind listed.
    const [seen, pressed] = await owner.page.evaluate(() => window.free())
    listed.push(seen)
    free.push(pressed)
  }
  row('later start, until the list is there', ms(median(listed)))
  row('the same, until it answers a press at once', ms(median(free)))

  const opened: number[] = []
  const left: number[] = []
  for (let at = 0; at < CHATS; at++) {
    opened.push(await openChat(owner.page, at))
    // The pause keeps work that one press leaves behind out of the time of the next.
    await sleep(PAUSE_MS)
    left.push(await back(owner.page))
    await sleep(PAUSE_MS)
  }
  row('a press on a chat, until its texts are there', ms(median(opened)), `at most ${ms(Math.max(...opened))}`)
  row('back to the list', ms(median(left)), `at most ${ms(Math.max(...left))}`)

  // The loop opened places 0 to 7, so CHATS is itself the next place. Neither this opening nor the
  // first text is counted.
  await openChat(owner.page, CHATS)
  await write(owner.page, 'Hello')
  const sent: number[] = []
  for (let at = 0; at < TEXTS; at++) {
    await sleep(PAUSE_MS)
    // The number makes each text different, so the bubble before it cannot pass for the new one.
    sent.push(await say(owner.page, `Word number ${at}`))
  }
  row('a sent text, until its bubble is there', ms(median(sent)), `at most ${ms(Math.max(...sent))}`)
  // The list has to be in view again, since the photo chat is opened by a press in it.
  await back(owner.page)
  await sleep(PAUSE_MS)
  row(`photos shown after a stall of ${STALL_MS / 1000} s`, `${await photosAfterStall(owner.page)} of ${PHOTOS.count}`)
} finally {
  // The relays are stopped even if closing the world fails.
  await world.end().finally(stop)
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
