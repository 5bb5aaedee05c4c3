/** What people do in the client, by the controls that they see. */
import type { Locator, Page } from 'playwright-core'
import { LANGS } from '../src/base/text.ts'
import { inLanguage } from '../scripts/languages.ts'

/** A first text is looked for every 20 to 40 s, by design; a busy machine takes its time on top. */
export const PATIENCE_MS = 90_000

/** From the sheet that greets a new account. */
export async function addressOf(page: Page): Promise<string> {
  await page.waitForSelector('#mProfile.show')
  const address = (await page.locator('#myaddr').innerText()).replace(/\s/g, '')
  await page.locator('#mProfile [data-close]').first().click()
  return address
}

/** What the plus over the list offers; a phone has it elsewhere. */
export async function begin(page: Page, item: '#cmAdd' | '#cmGroup' | '#cmChannel'): Promise<void> {
  await page.locator('#btnAdd, #lTitleAdd').filter({ visible: true }).click()
  await page.click(item)
}

/** Of a channel, whose link stands for an address. */
export async function follow(page: Page, link: string): Promise<void> {
  await begin(page, '#cmAdd')
  await page.fill('#addAddr', link)
  await page.click('#addOk')
  await page.waitForSelector('#mAdd', { state: 'hidden' })
}

export async function add(page: Page, address: string): Promise<void> {
  await follow(page, address)
  await page.waitForSelector('#text', { state: 'visible' })
}

/** With those who are named, or with everybody whom the founder knows. */
export async function foundGroup(page: Page, name: string, others?: readonly string[]): Promise<void> {
  await begin(page, '#cmGroup')
  await page.fill('#groupName', name)
  const people = page.locator('#groupListBox .people .row')
  for (const one of others?.map((hasText) => people.filter({ hasText })) ?? await people.all()) await one.click()
  await page.click('#groupCreateOk')
}

/** On the card that asks, of this group where several do. */
export const joinGroup = (page: Page, group = ''): Promise<void> =>
  page.locator('.group-invite', { hasText: group }).locator('.btn.primary').click({ timeout: 5 * PATIENCE_MS })

/** Answers with the link for readers of the new channel, which stays open. */
export async function publish(page: Page, channel: string): Promise<string> {
  await begin(page, '#cmChannel')
  await page.fill('#chanNewName', channel)
  await page.click('#chanNewOk')
  // Until then the header is that of the chat before.
  await page.locator('#chName', { hasText: channel }).waitFor()
  await page.click('#chContact')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.click('#chanCopy')
  const link = await page.evaluate(() => navigator.clipboard.readText())
  await page.locator('#mChannel [data-close]').click()
  return link
}

/** Writes into the open chat. */
export async function write(page: Page, text: string): Promise<void> {
  await page.fill('#text', text)
  await page.press('#text', 'Enter')
  // Asked once, before the first words to somebody whose code was never compared.
  const send = page.locator('.dialog .btn.primary')
  const sent = bubble(page, text)
  await send.or(sent).first().waitFor()
  if (await send.isVisible()) {
    await send.click()
    await send.waitFor({ state: 'detached' })
  }
  await sent.first().waitFor()
}

/** "Note 0" and so on, faster than anybody types. */
export const writeNotes = (page: Page, count: number): Promise<void> => page.locator('#text').evaluate((text: HTMLTextAreaElement, many) => {
  for (let i = 0; i < many; i++) {
    text.value = `Note ${i}`
    text.dispatchEvent(new Event('input'))
    text.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  }
}, count)

/** What was written in the open chat, by either side. */
export const bubble = (page: Page, text: string) => page.locator('#log .msg', { hasText: text })

/** What stands there for a second or two, which a look from outside may miss: the page itself watches, from before the press. */
export const glimpse = (page: Page, selector: string, text: string, press: () => Promise<unknown>): Promise<unknown> => Promise.all([
  page.evaluate(([place, words]) => new Promise<void>((seen) => {
    new MutationObserver((_all, watch) => {
      if (![...document.querySelectorAll(place)].some(({ textContent }) => textContent.includes(words))) return
      watch.disconnect()
      seen()
    }).observe(document.body, { subtree: true, childList: true, attributeFilter: ['class'] })
  }), [selector, text] as const),
  press(),
])
/** Presses what leads to a message, which lights up. */
export const untilLit = (page: Page, text: string, press: () => Promise<unknown>) => glimpse(page, '#log .msg.flash', text, press)

/** For what has no name but its words. */
const inAnyLanguage = (key: string): RegExp => new RegExp(`^(${LANGS.map(([code]) => inLanguage(code, key)).join('|')})$`)

/** How far an own text got, as the sign in its bubble says it. */
export function mark(page: Page, text: string, key: 'msg.pending' | 'msg.sentRelay' | 'msg.delivered' | 'msg.read') {
  return bubble(page, text).getByRole('img', { name: inAnyLanguage(key) })
}

/** Every text of the open chat in its order, those of the reader with a dash in front. */
export const talk = (page: Page): Promise<string[]> => page.locator('#log .msg:is(.me, .them)').evaluateAll((bubbles) =>
  bubbles.map((one) => (one.classList.contains('me') ? '- ' : '') + one.querySelector('.text')?.textContent))

/** To the very first message of the open chat: each press brings some older ones. */
export const readBack = (page: Page): Promise<unknown> => page.waitForFunction(() => {
  const earlier = document.querySelector<HTMLElement>('.showearlier')
  earlier?.click()
  return !earlier
}, undefined, { polling: 100 })

/** From the profile, as its owner chose it: the address shows to whoever knows the name. What follows takes a minute or two. */
export async function takeName(page: Page, name: string, press = (button: Locator): Promise<void> => button.click()): Promise<void> {
  await page.click('#pfNick button')
  await page.fill('#nickField', name)
  await page.locator('#nickReach [value=addr]').check()
  await press(page.locator('#mNick .primary:enabled'))
}

/** The card of whoever has the name, which shows them only once the network has confirmed it. */
export async function findName(page: Page, name: string, patience = 200_000): Promise<Locator> {
  const card = page.locator('#mNameOpen')
  const person = card.locator('.btn.primary.wide')
  await page.fill('#search', `@${name}`)
  for (const until = Date.now() + patience; ; await page.waitForTimeout(3000)) {
    await page.click('#searchName')
    await card.locator('.foot .btn').first().waitFor()
    if (await person.isVisible()) return person
    if (Date.now() > until) throw new Error(`nobody is found as @${name}`)
    await card.locator('[data-close]').first().click()
  }
}

export const openFirstChat = (page: Page): Promise<void> => page.locator('#contacts .contact').first().click()

/** Two new people: the first writes "Hello" to the address of the second, who answers "Hi". Both look at their chat. */
export async function acquaint(first: Page, second: Page): Promise<void> {
  const [, address] = await Promise.all([addressOf(first), addressOf(second)])
  await add(first, address)
  await write(first, 'Hello')
  await openFirstChat(second)
  await write(second, 'Hi')
  await bubble(first, 'Hi').waitFor()
}

/** By the shortcut that an installed client offers. */
export async function openSaved(page: Page, url: string): Promise<void> {
  await page.goto(`${url}/#saved`)
  await page.reload()
  await page.waitForSelector('#text', { state: 'visible' })
}

/** A file as it is picked: a photo of one colour, so that no two can be taken for each other. */
export const photo = async (page: Page, name: string, color: string, width: number): Promise<Picked> => ({
  name,
  mimeType: 'image/jpeg',
  buffer: Buffer.from(await page.evaluate(([fill, w]) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: w, height: 300 })
    const context = canvas.getContext('2d')!
    context.fillStyle = fill
    context.fillRect(0, 0, w, 300)
    return canvas.toDataURL('image/jpeg').split(',')[1]!
  }, [color, width] as const), 'base64'),
})
export interface Picked {
  name: string
  mimeType: string
  buffer: Buffer
}

/** The code on the open sheet with the own address: small, pale and on its side in a large grey picture. */
export const photoOfCode = async (page: Page): Promise<Picked> => ({
  name: 'photo.jpg',
  mimeType: 'image/jpeg',
  buffer: Buffer.from(await page.locator('#qrbox canvas').evaluate((code: HTMLCanvasElement) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 2400, height: 1800 })
    const context = canvas.getContext('2d')!
    context.fillStyle = '#888'
    context.fillRect(0, 0, 2400, 1800)
    context.translate(1250, 880)
    context.rotate(Math.PI / 2 + 0.1)
    context.globalAlpha = 0.4
    context.drawImage(code, -300, -300, 600, 600)
    return canvas.toDataURL('image/jpeg', 0.8).split(',')[1]!
  }), 'base64'),
})

/** On the sheet where somebody is added. */
export async function readCode(page: Page, picture: Picked): Promise<void> {
  const chooser = page.waitForEvent('filechooser')
  await page.click('#btnScanQR')
  await page.click('#scanFromFile')
  await (await chooser).setFiles(picture)
}

/** From the menu of a message, by the key of the words there. */
export async function choose(page: Page, message: Locator, key: string): Promise<void> {
  await message.locator('.fname, .vtile, .vdur, img, .text').first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: inAnyLanguage(key) }).click()
}

/** A double click, as many do out of habit, on a device six times as slow as this one. */
export async function twice(page: Page, control: Locator): Promise<void> {
  const device = await page.context().newCDPSession(page)
  await device.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  await control.dblclick({ delay: 40 })
  await page.waitForTimeout(500)
  await device.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  await device.detach()
}

/** Sideways, by so many pixels. */
export async function drag(page: Page, row: Locator, by: number): Promise<void> {
  const { x, y, width, height } = (await row.boundingBox())!
  // A finger: the browser binds it to the element under it, which a mouse is not.
  const device = await page.context().newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', moved = 0) => device.send('Input.dispatchTouchEvent', {
    type, touchPoints: type === 'touchEnd' ? [] : [{ x: x + width / 2 + moved, y: y + height / 2 }],
  })
  await touch('touchStart')
  for (const part of [0.25, 0.5, 0.75, 1]) await touch('touchMove', by * part)
  await touch('touchEnd')
  await device.detach()
}

/** How many of the servers answer, as the list's header says it: "2/3". */
export const online = (page: Page, servers: string) => page.locator('#netLine', { hasText: servers }).waitFor({ state: 'attached' })

export async function setPassword(page: Page, password: string, emergency?: string): Promise<void> {
  await lookAtSettings(page)
  await page.locator('#panicChange').dispatchEvent('click')
  for (const id of ['#suA', '#suB']) await page.fill(id, password)
  await page.click('#suNext')
  if (emergency) for (const id of ['#suP', '#suP2']) await page.fill(id, emergency)
  await page.click(emergency ? '#suOk' : '#suSkip')
  await page.waitForSelector('#mSecSetup', { state: 'hidden' })
}

/** What the running client of a driven browser answers to a script. */
export async function ask<T = unknown>(page: Page, member: string, ...given: unknown[]): Promise<T> {
  // It comes before the start of the client, but not with the page.
  await page.waitForFunction(() => 'zelnaDebug' in globalThis)
  return page.evaluate(([name, args]) => (globalThis as unknown as Inside).zelnaDebug[name]!(...args) as T, [member, given] as const)
}
interface Inside {
  zelnaDebug: Record<string, (...given: readonly unknown[]) => unknown>
}

/** A control that lies under a page of the settings or another screen. */
export const press = (page: Page, selector: string): Promise<void> => page.locator(selector).dispatchEvent('click')

/** They come late, and show what is stored once they are open. */
export async function openSettings(page: Page): Promise<void> {
  await press(page, '#btnSettings')
  // On a phone they lie under an open chat.
  await page.locator('#mSet.open').waitFor({ state: 'attached' })
}

/** Their controls answer from then on. */
export async function lookAtSettings(page: Page): Promise<void> {
  await openSettings(page)
  await press(page, '#setClose')
}

/** After a start its controls answer, and its banners say how things stand. */
export const wired = (page: Page): Promise<unknown> => page.waitForFunction(() => '__zelnaBack' in globalThis)

export async function unlock(page: Page, password: string): Promise<void> {
  await page.locator('#unlockPass:focus').waitFor()
  await page.keyboard.type(password)
  await page.keyboard.press('Enter')
}
