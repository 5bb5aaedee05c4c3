/** Two people in two browsers, over real relays. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openWorld, PHONE, type Person, type World } from './world.ts'

let world: World
let anna: Person
let boris: Person
beforeAll(async () => {
  world = await openWorld()
  ;[anna, boris] = await Promise.all([world.person('anna'), world.person('boris', { size: PHONE })])
  // A first letter is looked for every half a minute or so.
  for (const { page } of [anna, boris]) page.setDefaultTimeout(60_000)
})
afterAll(() => world?.end())

/** The own address as the profile shows it. */
async function addressOf({ page }: Person): Promise<string> {
  await page.waitForSelector('#mProfile.show')
  const address = await page.locator('#myaddr').innerText()
  await page.locator('#mProfile [data-close]').first().click()
  return address
}

const write = async ({ page }: Person, text: string) => {
  await page.fill('#text', text)
  await page.press('#text', 'Enter')
}
const bubble = ({ page }: Person, text: string) => page.locator('#log .msg', { hasText: text })

test('a first text reaches a stranger, who answers it', async () => {
  const borisAddress = await addressOf(boris)
  await addressOf(anna)
  await anna.page.click('#btnAdd')
  await anna.page.fill('#addAddr', borisAddress)
  await anna.page.click('#addOk')
  await write(anna, 'Hello <img src=x onerror=alert(1)>')
  // Asked once, before the first words to somebody whose code was never compared.
  await anna.page.locator('.dialog .btn.primary').click()

  await boris.page.locator('#contacts .contact').first().click()
  await bubble(boris, '<img src=x onerror=alert(1)>').waitFor()
  expect(await boris.page.locator('#log img').count()).toBe(0)

  await write(boris, 'Good evening')
  await boris.page.locator('.dialog .btn.primary').click()
  await bubble(anna, 'Good evening').waitFor()
  await Promise.all([bubble(anna, 'Hello').locator('.seen').waitFor(), bubble(boris, 'Good evening').locator('.seen').waitFor()])
  expect([anna.troubles, boris.troubles]).toEqual([[], []])
})

test('an answer quotes, and a message deleted for everyone leaves both screens', async () => {
  await bubble(anna, 'Good evening').click({ button: 'right' })
  await anna.page.locator('.msgmenu button').first().click()
  await write(anna, 'To you too')
  await bubble(boris, 'To you too').locator('.qref', { hasText: 'Good evening' }).click()
  await boris.page.locator('.msg.me.flash', { hasText: 'Good evening' }).waitFor()

  await bubble(anna, 'To you too').click({ button: 'right' })
  await anna.page.locator('.msgmenu .danger').click()
  await anna.page.locator('#delMsgOk').click()
  await bubble(boris, 'To you too').waitFor({ state: 'detached' })
  expect(await bubble(anna, 'To you too').count()).toBe(0)
})

test('a shared secret that both entered confirms itself, and what was locked before opens', async () => {
  const enter = async ({ page }: Person) => {
    await page.click('#chEnc')
    await page.fill('#pskA', 'AQ5J-YDT8-N3GW-BR6K-ZEU9')
    await page.click('#pskOk')
    await page.locator('#pskState').waitFor()
    await page.locator('#mEnc [data-close]').click()
  }
  await enter(anna)
  await write(anna, 'Under our secret')
  await boris.page.locator('.msg.sys [data-act=enc]').last().waitFor()
  expect(await bubble(boris, 'Under our secret').count()).toBe(0)
  await enter(boris)
  await bubble(boris, 'Under our secret').locator('.psk').waitFor()
  await write(boris, 'Mine as well')
  await anna.page.locator('#chEnc.on').waitFor()
  expect([anna.troubles, boris.troubles]).toEqual([[], []])
})
