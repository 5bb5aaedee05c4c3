/** A name in place of an address: Anna takes one, and whoever knows it finds her. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { barriersOf, overflowOf } from './barriers.ts'
import { addressOf, bubble, findName, takeName, write } from './steps.ts'
import { NAMED, openWorld, PHONE, type Person, type World } from './world.ts'

let world: World
let anna: Person
beforeAll(async () => {
  world = await openWorld(NAMED)
  anna = await world.person('anna', { size: PHONE })
})
afterAll(() => world?.end())

async function take(page: Page, name: string): Promise<void> {
  await page.click('#brandBtn')
  await takeName(page, name)
}

test('Anna takes a name and closes her browser; Boris finds her by it, writes, and she answers', async () => {
  const { page } = anna
  await addressOf(page)
  await take(page, 'Annabel')
  // From there on the name comes by itself.
  await page.locator('#mNick', { hasText: 'Шаг 3 из 3' }).waitFor()
  expect([await barriersOf(page), await overflowOf(page)]).toEqual([[], []])
  await anna.close()

  const boris = await world.person('boris')
  const { page: his } = boris
  await addressOf(his)
  await (await findName(his, 'annabel')).click()
  await write(his, 'Found you as @annabel, not as me@annabel')
  expect(await his.locator('#log .namelink').allInnerTexts()).toEqual(['@annabel'])

  await anna.open()
  await anna.page.locator('#contacts .contact', { hasText: 'Found you' }).click()
  await write(anna.page, 'So you did')
  await bubble(his, 'So you did').waitFor()

  await anna.page.click('#chBack')
  await anna.page.click('#navPlus')
  await anna.page.locator('#menuNicks', { hasText: '1' }).click()
  expect([await barriersOf(anna.page), await overflowOf(anna.page)]).toEqual([[], []])
})

test('of two who press in the same second one has the name, the other reads that it is taken, and everybody finds the same owner', { tags: ['long'] }, async () => {
  const both = await Promise.all(['carla', 'dora'].map((name) => world.person(name, { size: PHONE })))
  await Promise.all(both.map(async ({ page }) => {
    await addressOf(page)
    await take(page, 'one-of-two')
  }))
  const ends = await Promise.all(both.map(async ({ page }) => {
    const won = page.locator('#mNick .seal')
    const lost = page.locator('#nickSaid .warn')
    await won.or(lost).first().waitFor({ timeout: 240_000 })
    return (await won.isVisible()) ? 'has it' : lost.innerText()
  }))
  expect(ends.sort()).toEqual(['has it', 'Это имя только что заняли. Попробуйте другое.'])
  const found = await Promise.all([world.person('erik'), world.person('finn')].map(async (coming) => {
    const { page } = await coming
    await addressOf(page)
    await page.fill('#search', '@one-of-two')
    await page.click('#searchName')
    await page.locator('#mNameOpen .btn.primary', { hasText: 'Добавить' }).click()
    await page.click('#chContact')
    return page.locator('#mContact .mono').first().innerText()
  }))
  expect(found[0]).toBe(found[1])
})

test('a name that one tab took is there for good when another one, open before, goes on', { tags: ['long'] }, async () => {
  const { page } = await world.person('greta', { size: PHONE })
  await addressOf(page)
  const other = await page.context().newPage()
  await other.setViewportSize(PHONE)
  await other.goto(world.url)
  await other.locator('#navPlus').waitFor()
  await take(page, 'two-tabs')
  await page.locator('#mNick', { hasText: 'Шаг 3 из 3' }).waitFor()
  await page.close()
  await other.click('#navPlus')
  // The claim goes on here, and what this tab writes takes nothing away.
  await other.locator('#menuNicks', { hasText: '1' }).waitFor({ timeout: 240_000 })
  await other.reload()
  await other.click('#navPlus')
  await other.locator('#menuNicks', { hasText: '1' }).waitFor()
})
