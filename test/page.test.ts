import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { LANGS } from '../src/base/text.ts'
import { inLanguage } from '../scripts/languages.ts'
import { openWorld, PHONE, type World } from './world.ts'

let world: World
beforeAll(async () => { world = await openWorld(1) })
afterAll(() => world?.end())

const asset = (name: RegExp) => join(world.folder, 'assets', readdirSync(join(world.folder, 'assets')).find((file) => name.test(file))!)

test('the page starts under its own policy, without an error, and no field of it sends what is typed to a spelling service', async () => {
  const visitor = await world.person('visitor')
  await visitor.page.waitForFunction(() => (globalThis as { __zelnaBooted?: boolean }).__zelnaBooted)
  expect(visitor.troubles).toEqual([])
  // Also one that comes with a later screen.
  expect(await visitor.page.evaluate(() => document.body.appendChild(document.createElement('textarea')).spellcheck)).toBe(false)
  await visitor.close()
})

test('a sheet that comes back right after it went is open at once: nothing else is put over it', { tags: 'long' }, async () => {
  const { page, close } = await world.person('quick')
  const style = await page.evaluate(() => document.querySelector<HTMLLinkElement>('link[rel=stylesheet]')!.href)
  const bare = await page.context().newPage()
  await bare.goto(style)
  await bare.addStyleTag({ url: style })
  // It depends on a moment between two frames, so many are tried.
  expect(await bare.evaluate(async () => {
    const rest = (mostMs: number) => new Promise((go) => { setTimeout(go, Math.random() * mostMs) })
    const missed = await Promise.all(Array.from({ length: 100 }, async () => {
      const sheet = document.body.appendChild(document.createElement('div'))
      let unseen = 0
      for (let turn = 0; turn < 6; turn++) {
        sheet.className = 'modal show'
        if (!sheet.checkVisibility()) unseen++
        await rest(300)
        sheet.className = 'modal'
        await rest(400)
      }
      return unseen
    }))
    return missed.reduce((all, one) => all + one)
  })).toBe(0)
  await close()
})

/** Each write of the account stays open until the page lets it go. */
const slowDisk = (): void => {
  const { put } = IDBObjectStore.prototype
  const { commit } = IDBTransaction.prototype
  const isHeld = ({ name }: IDBDatabase): boolean => name === 'zelna-vault' && !('diskIsBack' in globalThis)
  IDBTransaction.prototype.commit = function () { if (!isHeld(this.db)) commit.call(this) }
  IDBObjectStore.prototype.put = function (...written) {
    const request = put.apply(this, written)
    const wait = (): void => { if (isHeld(this.transaction.db)) this.get('none').onsuccess = wait }
    wait()
    return request
  }
}

test('nobody finds the address of a new account before the disk has it, not by keys either', async () => {
  const { page, close } = await world.person('early', { size: PHONE, before: [slowDisk] })
  const isReached = () => page.evaluate(() => {
    const way = document.getElementById('brandBtn')!
    way.focus()
    return document.activeElement === way
  })
  await page.waitForSelector('#app[inert]', { state: 'attached' })
  expect(await isReached()).toBe(false)
  await page.evaluate(() => Object.assign(globalThis, { diskIsBack: true }))
  await page.waitForSelector('#bootCover', { state: 'detached' })
  await expect.poll(isReached).toBe(true)
  await close()
})

test('with its module held back, the page is painted at once and asks to reload after 15 s', async () => {
  const visitor = await world.person('waiting', {
    stored: { zelna_theme: 'light', zelna_fs_user: '1.3' },
    // It would have the module already.
    before: ['delete Navigator.prototype.serviceWorker'],
  })
  const { page } = visitor
  // Standing, or a busy machine's own seconds count as well.
  await page.clock.install({ time: 0 })
  await page.clock.pauseAt(1000)
  await page.route('**/assets/zelna-*.js', () => {})
  await page.goto(world.url, { waitUntil: 'commit' })
  await page.waitForSelector('#bootSplash .mark')
  expect(await page.evaluate(() => [
    document.documentElement.className, getComputedStyle(document.body).color, getComputedStyle(document.body).fontSize,
  ])).toEqual(['notranslate theme-light fs-l', 'rgb(24, 28, 35)', '18.85px'])
  await page.clock.runFor(14_000)
  expect(await page.locator('#bootErr').count()).toBe(0)
  await page.clock.runFor(1_000)
  expect(await page.locator('#bootErr').innerText()).toContain('Zelna не загрузился')
  await visitor.close()
})

test.each([
  ['computes nothing', 'boot.forbidden', 'delete globalThis.WebAssembly'],
  ['stores nothing', 'boot.forbidden', `for (const name of ['localStorage', 'indexedDB']) Object.defineProperty(globalThis, name, { get() { throw new DOMException('no', 'SecurityError') } })`],
  // By the first one it is known. Without the second one nothing starts, as in an engine that cannot read the code.
  ['is too old', 'boot.old', 'delete Array.prototype.toSorted; delete Object.hasOwn'],
])('who comes with a browser that %s reads why, in their own language', async (how, key, lose) => {
  const { page, troubles, close } = await world.person(how, { language: 'en', before: [lose] })
  await page.locator('#bootErr p', { hasText: inLanguage('en', key) as string }).waitFor()
  await close()
  troubles.length = 0
})

test('a module changed on the server by one byte does not run, and the page says so', async () => {
  const file = asset(/^zelna-.*\.js$/)
  const sound = readFileSync(file)
  writeFileSync(file, Buffer.concat([sound, Buffer.from(' ')]))
  try {
    const { page, troubles, close } = await world.person('deceived')
    await page.clock.install()
    await page.goto(world.url)
    await page.clock.runFor(15_000)
    expect(await page.locator('#bootErr').innerText()).toContain('Zelna не загрузился')
    expect(await page.evaluate(() => '__hideBootSplash' in globalThis)).toBe(false)
    expect(troubles.join()).toContain('integrity')
    await close()
    troubles.length = 0
  } finally {
    writeFileSync(file, sound)
  }
})

test('a core changed on the server does not start, and the page says so', async () => {
  const file = asset(/^zelna_wasm_bg-/)
  const sound = readFileSync(file)
  appendFileSync(file, '\0')
  try {
    const { page, troubles, close } = await world.person('robbed')
    // On a busy machine the seconds for a start may be over before the core is refused: then that stands there.
    expect(await page.locator('#bootErr').innerText()).toMatch(/Не удалось запустить Zelna|Zelna не загрузился/)
    await expect.poll(() => troubles.join()).toContain('integrity')
    await close()
    troubles.length = 0
  } finally {
    writeFileSync(file, sound)
  }
})

test('a changed worker is refused, and the client does that work itself', async () => {
  const file = asset(/^derivation\.worker-/)
  const sound = readFileSync(file)
  appendFileSync(file, ' ')
  try {
    const { page, troubles, close } = await world.person('bent')
    await expect.poll(() => troubles.join()).toContain('integrity')
    expect(await page.locator('#bootErr').count()).toBe(0)
    await close()
    troubles.length = 0
  } finally {
    writeFileSync(file, sound)
  }
})

test('the language switches live, and no key is ever in sight', async () => {
  const { page, close } = await world.person('polyglot')
  // The own address, drawn: the last that a first start brings.
  await page.waitForSelector('#qrbox canvas')
  const words = () => page.evaluate(() => {
    const seen = [document.body.innerText, document.title]
    for (const name of ['title', 'placeholder', 'aria-label']) {
      for (const element of document.querySelectorAll(`[${name}]`)) seen.push(element.getAttribute(name)!)
    }
    for (const element of document.querySelectorAll('[data-i18n], [data-i18n-html]')) seen.push(element.textContent!)
    return seen.flatMap((text) => text.split('\n')).map((line) => line.trim()).filter(Boolean)
  })
  const keys = (lines: string[]) => lines.filter((line) => /^[a-z]+(\.\w+)+$/.test(line))
  await page.locator('#btnSettings').dispatchEvent('click')
  const russian = await words()
  await page.locator('#langPick input[value="en"]').dispatchEvent('click')
  await page.locator('html[lang="en"]').waitFor()
  const english = await words()
  expect([...keys(russian), ...keys(english)]).toEqual([])
  const names = LANGS.map(([, name]) => name)
  expect(english.filter((line) => /[а-яё]{3}/i.test(line) && !names.includes(line))).toEqual([])
  await close()
})
