// @module-tag long
/** Somebody floods the queue of an address that everybody may know, while its owner's client is open. */
import { fork, type ChildProcess } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { hex } from '../src/base/bytes.ts'
import { card_decode, coreInit } from '../src/core/index.ts'
import { acquaint, add, addressOf, setPassword, unlock, write } from './steps.ts'
import { openWorld, type World } from './world.ts'

/** An hour by hand: `FLOOD_MINUTES=60 npx vitest run test/flood.test.ts` */
const MINUTES = Number(process.env['FLOOD_MINUTES'] ?? 1)
const EMERGENCY = 'Vse-Zabyto-9'

let world: World
let flooder: ChildProcess | undefined
beforeAll(async () => {
  await coreInit()
  world = await openWorld()
})
afterAll(async () => {
  flooder?.kill('SIGKILL')
  await world?.end()
})

test('a first text and an alert arrive within a minute while eight connections flood the queue that they come by', { timeout: (MINUTES + 8) * 60_000 }, async () => {
  // At the client's own pace.
  const stored = { zelna_test_strangers: '' }
  const [anna, clara] = await Promise.all(['anna', 'clara'].map((name) => world.person(name, { stored })))
  await acquaint(clara!.page, anna!.page)
  await anna!.page.click('#btnProfile')
  const address = await addressOf(anna!.page)
  await clara!.page.locator('#btnProfile').dispatchEvent('click')
  await setPassword(clara!.page, 'Klyuch-Ot-Dachi-7', EMERGENCY)
  await clara!.page.fill('#sosAddr', address)
  await clara!.page.fill('#sosMsg', 'Ищите меня на вокзале')
  await clara!.page.click('#sosSave')
  await clara!.page.waitForSelector('#mSos', { state: 'hidden' })
  await clara!.page.reload()

  const card = card_decode(address)
  const flooding = fork(fileURLToPath(new URL('flooder.ts', import.meta.url)), [hex(card.queue_id), hex(card.write_token), ...world.relays.map(({ line }) => line)], {
    execArgv: ['--import', 'tsx'],
  })
  flooder = flooding
  const laid = () => new Promise<{ letters: number; refused: number; price: number }>((tell, fail) => {
    flooding.setMaxListeners(0).once('exit', fail)
    flooding.once('message', tell as (word: unknown) => void)
    flooding.send('')
  })
  await expect.poll(async () => (await laid()).letters, { timeout: 60_000 }).toBeGreaterThan(300)

  const waits: number[] = []
  const arrives = async (selector: string, text: string): Promise<void> => {
    const since = performance.now()
    await anna!.page.locator(selector, { hasText: text }).first().waitFor({ timeout: 120_000 })
    waits.push(Math.round((performance.now() - since) / 1000))
  }
  const end = Date.now() + MINUTES * 60_000
  for (let at = 1; at === 1 || Date.now() < end; at++) {
    const friend = await world.person(`friend${at}`, { stored })
    await addressOf(friend.page)
    await add(friend.page, address)
    await write(friend.page, `Это я, ${at}`)
    await arrives('#contacts .contact', `Это я, ${at}`)
    await friend.close()
  }
  await unlock(clara!.page, EMERGENCY)
  await anna!.page.locator('#contacts .contact', { hasText: 'Hi' }).click()
  await arrives('.panicbubble', 'вокзале')
  if (MINUTES > 1) console.log('waits in seconds', waits, await laid())
  expect(Math.max(...waits)).toBeLessThan(60)
})
