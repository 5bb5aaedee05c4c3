/** Somebody who has used Zelna for years, in a browser of their own. `old-account.ts` makes the account. */
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { deserialize } from 'node:v8'
import type { Page } from 'playwright-core'
import { b64enc } from '../../src/base/base64.ts'
import { enc } from '../../src/base/bytes.ts'
import { sleep } from '../../src/base/time.ts'
import { coreInit, seal_local } from '../../src/core/index.ts'
import { stored } from '../../test/stored.ts'

type Records = [key: string, bytes: Uint8Array][]

export interface OldAccount {
  /** The text that the record seals. */
  inner: string
  archive: Records
  files: Records
}

export const OLD_ACCOUNT = fileURLToPath(new URL('../../.cache/old-account', import.meta.url))
export const PHOTOS = { chat: 'Photographer', count: 12 }
/** As on a phone. */
export const SLOWER = 4
const AT_ONCE = 4000

export async function slowDown(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWER })
}

export function oldAccount(): OldAccount {
  if (!existsSync(OLD_ACCOUNT)) {
    const maker = fileURLToPath(new URL('old-account.ts', import.meta.url))
    if (spawnSync(process.execPath, ['--import', 'tsx', maker], { stdio: 'inherit' }).status) throw new Error('the old account was not made')
  }
  return deserialize(readFileSync(OLD_ACCOUNT)) as OldAccount
}

async function put(page: Page, database: string, store: string, records: Records): Promise<void> {
  for (let from = 0; from < records.length; from += AT_ONCE) {
    const some = records.slice(from, from + AT_ONCE).map(([key, bytes]) => [key, Buffer.from(bytes).toString('base64')] as const)
    await page.evaluate(async ([name, table, all]) => {
      const opening = indexedDB.open(name, 1)
      opening.onupgradeneeded = () => opening.result.createObjectStore(table)
      await new Promise((resolve) => { opening.onsuccess = resolve })
      const transaction = opening.result.transaction(table, 'readwrite')
      for (const [key, text] of all) transaction.objectStore(table).put(Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0)), key)
      await new Promise((resolve) => { transaction.oncomplete = resolve })
      opening.result.close()
    }, [database, store, some] as const)
  }
}

/** Puts the account into a browser that has one already, in its place. `away`: how long nobody has been online with it. */
export async function moveIn(page: Page, url: string, away = 0): Promise<void> {
  // The runner adds this helper to functions, and the page does not have it.
  await page.addInitScript('globalThis.__name = (named) => named')
  // The new account is on the disk by then.
  await page.waitForFunction(() => localStorage.getItem('zelna_v'))
  await sleep(2000)
  const { durable } = await stored(page, url)
  const secret = Uint8Array.from(await page.evaluate(() => new Promise<number[]>((resolve) => {
    const opening = indexedDB.open('zelna-kv')
    opening.onsuccess = () => {
      const reading = opening.result.transaction('kv').objectStore('kv').get('devsecret')
      reading.onsuccess = () => resolve([...reading.result])
    }
  })))
  await coreInit()
  const { inner, archive, files } = oldAccount()
  const account = JSON.parse(inner) as { m2: { on: number } }
  account.m2.on = Date.now() - away
  const record = JSON.parse(durable.data) as object
  const data = JSON.stringify({ ...record, blob: b64enc(seal_local(secret, enc(JSON.stringify(account)))) })
  await put(page, 'zelna-arch', 'arch', archive)
  await put(page, 'zelna-files', 'files', files)
  // More than the key-value store takes: the client leaves no more than the head there, either.
  await stored(page, url, { web: JSON.stringify({ ...record, blob: '' }), durable: { ...durable, data } })
}
