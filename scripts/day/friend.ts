/**
 * One of the people of the day. They act by the screen alone, note what they sent to whom, and come back when their browser
 * was closed or killed.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Locator, Page } from 'playwright-core'
import { sleep } from '../../src/base/time.ts'
import type { Chance } from '../../test/seeded.ts'
import {
  add, begin, bubble, choose, follow, foundGroup, glimpse, joinGroup, publish, readBack, unlock, write, type Picked,
} from '../../test/steps.ts'
import { PHONE, type Person } from '../../test/world.ts'
import type { Shown } from './ledger.ts'
import type { List, Town } from './town.ts'

/** Whoever waits longer than this gives up. */
export const PATIENCE_MS = 300_000
/** One in so many steps meets a mishap. */
const RARELY = 9
/** For a name that somebody has. */
const LOOKS = 5
/** What was typed this shortly before a power cut may be gone. */
const UNSAVED_MS = 1500
const MEDIUM = '.fcard, .fpic, .vtile, .vcard'

export class Friend {
  /** Once it is set, each start asks for it. */
  password: string | undefined
  /** Digests of files by chat and message: what was looked at once is not fetched again. */
  readonly #weighed = new Map<string, string>()

  /** `network`: what every page of theirs meets first. */
  constructor(readonly name: string, readonly person: Person, readonly town: Town, readonly chance: Chance, readonly network: string[]) {}

  get page(): Page {
    return this.person.page
  }

  note(what: string): void {
    this.town.note(this.name, what)
  }

  // ── Mishaps ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** True when there was one. */
  async mishap(): Promise<boolean> {
    if (!this.town.isRough || this.chance.below(RARELY)) return false
    await sleep(this.chance.below(2500))
    const killed = this.chance.below(3) > 0
    this.note(killed ? 'browser killed' : 'browser closed')
    await (killed ? this.person.kill() : this.person.close())
    await sleep(this.chance.below(5000))
    await this.comeBack()
    return true
  }

  async comeBack(): Promise<void> {
    await this.person.open()
    if (this.password) {
      await unlock(this.page, this.password)
      await this.page.waitForSelector('#mUnlock', { state: 'hidden' })
    }
    this.note('is back')
  }

  // ── Chats ──────────────────────────────────────────────────────────────────────────────────────────────────────

  #row(chat: string): Locator {
    return this.page.locator('#contacts .contact', { has: this.page.locator(`.title bdi:text-is("${chat}")`) })
  }

  /** A phone shows one list or a chat, a wide window everything together. */
  async home(list: List = 'chats'): Promise<void> {
    if (this.page.viewportSize()!.width > PHONE.width) return
    const back = this.page.locator('#chBack')
    const tab = this.page.locator(`#bottomNav [data-nav=${list}]`)
    await back.or(tab).filter({ visible: true }).first().waitFor()
    if (await back.isVisible()) await back.click()
    await tab.click()
  }

  async open(chat: string): Promise<void> {
    const name = this.page.locator(`#chName:text-is("${chat}")`)
    if (!(await name.isVisible())) {
      await this.home(this.town.circles.get(chat)?.list)
      await this.#row(chat).click({ timeout: PATIENCE_MS })
      await name.waitFor()
    }
    await this.page.locator('#log > *').first().waitFor()
  }

  /** For a person whom one knows by an address alone. */
  async callOpenChat(name: string): Promise<void> {
    await this.page.click('#chName')
    await this.page.fill('#ctName', name)
    await this.page.press('#ctName', 'Enter')
    await this.page.locator(`#chName:text-is("${name}")`).waitFor()
    await sleep(UNSAVED_MS)
  }

  async beginToAdd(): Promise<void> {
    await this.home()
    await begin(this.page, '#cmAdd')
  }

  async add(name: string, address: string): Promise<void> {
    await this.home()
    await add(this.page, address)
    await this.callOpenChat(name)
  }

  /** Somebody wrote who is nobody yet. */
  async welcome(name: string, text: string): Promise<void> {
    await this.mishap()
    await this.home()
    await this.page.locator('#contacts .contact', { hasText: text }).click({ timeout: PATIENCE_MS })
    await this.callOpenChat(name)
    await this.read(name, text)
  }

  // ── Names and money ──────────────────────────────────────────────────────────────────────────────────────────────

  /** For whoever knows it to find the address. Ends once the network has confirmed it; a short one has its price. */
  async takeName(label: string, isShort = false): Promise<void> {
    const began = Date.now()
    while (Date.now() - began < 2 * PATIENCE_MS) {
      const sheet = this.page.locator('#mNick')
      const mine = this.page.locator('#mNicks .row', { hasText: `@${label}` })
      const isMine = mine.filter({ hasNot: this.page.locator('.ring') })
      await this.home('more')
      await this.page.click('#menuNicks')
      await this.page.locator('#mNicks .foot .btn').waitFor()
      await sleep(1000)
      if (!(await mine.count())) {
        await this.page.locator('#mNicks .foot .btn').click()
        await this.page.fill('#nickField', label)
        await this.page.locator('#nickReach [value=addr]').check()
        await sheet.locator('.primary:enabled').click({ timeout: PATIENCE_MS })
        if (isShort) {
          // The name, and below it the price.
          await sheet.locator('.claimed + .claimed').waitFor({ timeout: PATIENCE_MS })
          await sheet.locator('.foot .primary').click()
        }
        await sheet.locator('.road, .seal').first().waitFor({ timeout: PATIENCE_MS })
        this.note(`@${label} is on its way`)
        await this.shut('mNick')
      } else if (await isMine.waitFor({ timeout: PATIENCE_MS }).then(() => true, () => false)) {
        await this.shut('mNicks')
        return this.note(`is @${label} after ${((Date.now() - began) / 1000).toFixed(0)} s`)
      }
      if (!(await this.mishap()) && (await this.page.locator('#mNicks').isVisible())) await this.shut('mNicks')
    }
    throw new Error(`@${label} is nobody's yet`)
  }

  async shut(sheet: string): Promise<void> {
    await this.page.locator(`#${sheet} [data-close]`).first().click()
  }

  /** Ends once the money is there. */
  async cash(voucher: string): Promise<void> {
    const openWallet = async (): Promise<void> => {
      await this.home('more')
      await this.page.click('#menuWallet')
    }
    await openWallet()
    await this.page.locator('#mWallet2 .deeds .btn').nth(2).click()
    await this.page.fill('#w2-code', voucher)
    await this.page.locator('#mWallet2 .foot .primary').click()
    await this.page.locator('#mWallet2').waitFor({ state: 'hidden' })
    await this.mishap()
    await openWallet()
    await this.page.locator('#mWallet2 .sum', { hasText: /[1-9]/ }).waitFor({ timeout: 2 * PATIENCE_MS })
    this.note(`has ${await this.page.locator('#mWallet2 .sum').innerText()}`)
    await this.shut('mWallet2')
  }

  async addByName(name: string, label: string): Promise<void> {
    const card = this.page.locator('#mNameOpen')
    const deed = card.locator('.btn.primary.wide')
    for (let look = 1; ; look++) {
      await this.page.fill('#search', `@${label}`)
      await this.page.click('#searchName')
      await card.locator('.foot .btn').first().waitFor({ timeout: PATIENCE_MS })
      if (await deed.isVisible()) break
      this.town.tell(`odd: ${this.name} looks for @${label} and reads: ${(await card.innerText()).replaceAll(/\s+/g, ' ')}`)
      if (look === LOOKS) throw new Error(`nobody is found as @${label}`)
      await this.shut('mNameOpen')
      await sleep(5000)
    }
    await deed.click()
    this.note(`finds @${label}`)
    await this.callOpenChat(name)
  }

  // ── Elsewhere ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** Where the network lets nobody through to these relays; nothing: home again. */
  async goWhere(shut?: RegExp): Promise<void> {
    await this.person.close()
    this.network.splice(1, 1, ...(shut ? [`globalThis.shut = ${shut}`] : []))
    await this.comeBack()
  }

  async speakIn(language: string): Promise<void> {
    await this.home('more')
    await this.page.click('#menuSet')
    await this.page.locator(`#langPick input[value=${language}]`).dispatchEvent('click')
    await this.page.locator(`html[lang=${language}]`).waitFor()
    await this.page.keyboard.press('Escape')
    this.note(`speaks ${language}`)
    await sleep(UNSAVED_MS)
  }

  // ── Saying ─────────────────────────────────────────────────────────────────────────────────────────────────────

  /** Answers with what was said, which nobody says twice. */
  async say(chat: string, sentence: string): Promise<string> {
    const text = `${sentence} (${this.town.next()})`
    this.town.sent(this, chat, text)
    do {
      await this.open(chat)
      // What was typed right before a power cut may be gone: whoever comes back sees that, and says it again.
      if (!(await bubble(this.page, text).count())) await write(this.page, text)
    } while (await this.mishap())
    return text
  }

  /** A photo, a film or any other file. */
  send(chat: string, file: Picked): Promise<void> {
    return this.#give(chat, file.name, async () => {
      await this.page.setInputFiles('#fileInput', file)
      if (file.mimeType === 'image/jpeg') await this.page.click('#peSend')
    })
  }

  speak(chat: string, seconds: number): Promise<void> {
    return this.#give(chat, 'a voice message', async () => {
      await this.page.locator('#btnRec, #btnSend.rec').filter({ visible: true }).click()
      await this.page.locator('#voiceDur', { hasText: new RegExp(`0:0[${seconds}-9]|0:[1-5]`) }).waitFor()
      await this.page.click('#voiceSend')
    })
  }

  /** To a channel's readers, with a photo below the words. */
  async post(channel: string, caption: string, picture: Picked): Promise<string> {
    const text = `${caption} (${this.town.next()})`
    await this.#give(channel, text, async () => {
      await this.page.fill('#text', text)
      await this.page.setInputFiles('#fileInput', picture)
      await this.page.click('#peSend')
    })
    return text
  }

  async #give(chat: string, what: string, act: () => Promise<void>): Promise<void> {
    // One that was cut off while it was picked says that it failed: its owner picks it again.
    const mine = () => this.page.locator('#log .msg.me:not(.failed)', { has: this.page.locator(MEDIUM) })
    await this.open(chat)
    const before = await mine().count()
    const order = this.town.sent(this, chat, what)
    do {
      await this.open(chat)
      if ((await mine().count()) === before) await act()
      await mine().nth(before).waitFor()
    } while (await this.mishap())
    await this.open(chat)
    order.what = await this.#whatIs(chat, mine().nth(before))
    this.note(`${what} is ${order.what}`)
  }

  // ── Groups, channels, calls ────────────────────────────────────────────────────────────────────────────────────

  /** For whoever follows it. */
  async inviteByLink(): Promise<string> {
    await this.home()
    await this.page.locator('#btnProfile, #brandBtn').filter({ visible: true }).first().click()
    await this.page.click('#myLinksBtn')
    await this.page.fill('#wlName', 'For friends')
    await this.page.press('#wlName', 'Enter')
    const link = await this.page.locator('#wlList .code').innerText()
    for (const sheet of ['mLinks', 'mProfile']) await this.page.locator(`#${sheet} [data-close]`).first().click()
    return link
  }

  /** Ends on the sheet that asks for the name of whoever sent the link. */
  async acceptInvitation(): Promise<void> {
    const create = this.page.locator('#waCreate')
    const name = this.page.locator('#mWebAdd[data-mode=add] #waName')
    await create.click()
    // A press that meets the sheet while it still slides in may be lost: whoever sees that presses again.
    while (!(await name.waitFor({ timeout: 20_000 }).then(() => true, () => false))) {
      if (!(await create.isVisible())) continue
      this.town.tell(`odd: ${this.name} has to press for an account once more`)
      await create.click()
    }
  }

  async found(group: string, others: readonly Friend[]): Promise<void> {
    const names = others.map(({ name }) => name)
    await this.home()
    await foundGroup(this.page, group, names)
    this.town.circles.set(group, { list: 'groups', people: [this.name, ...names] })
    this.note(`founds ${group}`)
  }

  async join(group: string): Promise<void> {
    await this.mishap()
    await this.home('groups')
    await joinGroup(this.page, group)
    await this.open(group)
    this.note(`joins ${group}`)
    await sleep(UNSAVED_MS)
  }

  async leave(group: string): Promise<void> {
    await this.open(group)
    await this.page.click('#chContact')
    await this.page.locator('#groupListBox .row.danger').click()
    await this.page.locator('.dialog .btn.danger').click()
    await this.#row(group).waitFor({ state: 'detached' })
    const circle = this.town.circles.get(group)!
    circle.people = circle.people.filter((one) => one !== this.name)
    this.note(`leaves ${group}`)
  }

  /** Answers with the link for its readers. */
  async publish(channel: string, readers: readonly Friend[]): Promise<string> {
    await this.home()
    const link = await publish(this.page, channel)
    this.town.circles.set(channel, { list: 'channels', people: [this, ...readers].map(({ name }) => name) })
    return link
  }

  async follow(channel: string, link: string): Promise<void> {
    await this.home()
    await follow(this.page, link)
    await this.open(channel)
    this.note(`follows ${channel}`)
    await sleep(UNSAVED_MS)
  }

  /** They talk for some seconds. */
  async call(other: Friend, seconds: number): Promise<void> {
    await Promise.all([this.open(other.name), other.open(this.name)])
    const began = Date.now()
    await this.page.click('#chCall')
    await other.page.locator('#callAccept').click({ timeout: PATIENCE_MS })
    await Promise.all([this, other].map(({ page }) => page.locator('#callStatus', { hasText: /^\d\d:/ }).waitFor({ timeout: PATIENCE_MS })))
    this.note(`talks with ${other.name} after ${((Date.now() - began) / 1000).toFixed(0)} s`)
    await sleep(seconds * 1000)
    await this.page.click('#callHangup', { timeout: PATIENCE_MS })
    for (const { page } of [this, other]) {
      await page.locator('#callOverlay').waitFor({ state: 'hidden' })
      await page.locator('#log .msg.call').last().waitFor()
    }
  }

  // ── Reading ────────────────────────────────────────────────────────────────────────────────────────────────────

  async read(chat: string, text: string): Promise<void> {
    await this.mishap()
    await this.open(chat)
    await bubble(this.page, text).first().waitFor({ timeout: PATIENCE_MS })
    this.town.arrived(this, text)
  }

  /** Everything in a chat, with each file fetched, opened and weighed. */
  async shown(chat: string): Promise<Shown[]> {
    await this.open(chat)
    await readBack(this.page)
    const bubbles = await this.page.locator('#log .msg:is(.me, .them):not(.failed)').evaluateAll((all) =>
      all.map((one) => ({ id: (one as HTMLElement).dataset.mid!, mine: one.classList.contains('me') })))
    const seen: Shown[] = []
    for (const { id, mine } of bubbles) seen.push({ what: await this.#whatIs(chat, this.page.locator(`#log .msg[data-mid="${id}"]`)), mine })
    return seen
  }

  /** The words, and the digest of the file beside them. */
  async #whatIs(chat: string, message: Locator): Promise<string> {
    const { text, hasFile } = await message.evaluate((one, medium) => ({
      text: one.querySelector('.text')?.textContent ?? '', hasFile: !!one.querySelector(medium),
    }), MEDIUM)
    return [...(text ? [text] : []), ...(hasFile ? [await this.#weigh(chat, message)] : [])].join(' ')
  }

  async #weigh(chat: string, message: Locator): Promise<string> {
    const name = `${chat} ${await message.getAttribute('data-mid')}`
    const known = this.#weighed.get(name)
    if (known) return known
    const here = message.locator('.fpic img[src], .vtile[data-vs=ready], .vcard, .fcard[data-state=here]').first()
    const offered = message.locator('.fcard:not([data-state=here], [data-state=fetching], [data-state=sending]) button, .vtile:is([data-vs=remote], [data-vs=retry]) button').first()
    while (!(await here.isVisible())) {
      await here.or(offered).first().waitFor({ timeout: PATIENCE_MS })
      // It may come by itself in the very moment of the press.
      if (!(await here.isVisible())) await offered.click({ timeout: 5000 }).catch(() => {})
      await sleep(200)
    }
    const digest = `file ${createHash('sha256').update(await this.#bytesOf(message)).digest('hex').slice(0, 12)}`
    this.#weighed.set(name, digest)
    return digest
  }

  async #bytesOf(message: Locator): Promise<Buffer> {
    const picture = message.locator('.fpic img')
    if (await picture.isVisible()) {
      return Buffer.from(await picture.evaluate(async (img: HTMLImageElement) => {
        const bytes = new Uint8Array(await (await fetch(img.src)).arrayBuffer())
        return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
      }), 'base64')
    }
    const note = message.locator('.vcard')
    if (await note.isVisible()) {
      // Nobody can save it: it is what plays here, with its wave.
      const bars = `#log .msg[data-mid="${await message.getAttribute('data-mid')}"] .vwave i`
      await glimpse(this.page, `${bars}.on`, '', () => note.locator('.vplay').click())
      return Buffer.from(await this.page.locator(bars).evaluateAll((all) => all.map((bar) => Math.round(parseFloat((bar as HTMLElement).style.height)))))
    }
    const [saved] = await Promise.all([this.page.waitForEvent('download'), choose(this.page, message, 'common.save')])
    return readFileSync(await saved.path())
  }
}
