/** What people do in the client, by the controls that they see. */
import type { Page } from 'playwright-core'

/** From the sheet that greets a new account. */
export const addressOf = async (page: Page): Promise<string> => {
  await page.waitForSelector('#mProfile', { state: 'visible' })
  return (await page.locator('#myaddr').innerText()).replace(/\s/g, '')
}

/** By the shortcut that an installed client offers. */
export async function openSaved(page: Page, url: string): Promise<void> {
  await page.goto(`${url}/#saved`)
  await page.reload()
  await page.waitForSelector('#text', { state: 'visible' })
}

/** Writes into the open chat. */
export async function write(page: Page, text: string): Promise<void> {
  await page.fill('#text', text)
  await page.press('#text', 'Enter')
  await page.waitForFunction((words) => document.querySelector('#log')?.textContent?.includes(words), text)
}

export const logOf = (page: Page) => page.locator('#log').innerText()

export const online = (page: Page) => page.waitForFunction(() => document.querySelector('#netLine')?.textContent?.includes('1/1'))

export async function setPassword(page: Page, password: string, emergency?: string): Promise<void> {
  await page.locator('#panicChange').dispatchEvent('click')
  for (const id of ['#suA', '#suB']) await page.fill(id, password)
  await page.click('#suNext')
  if (emergency) for (const id of ['#suP', '#suP2']) await page.fill(id, emergency)
  await page.click(emergency ? '#suOk' : '#suSkip')
  await page.waitForSelector('#mSecSetup', { state: 'hidden' })
}

export async function unlock(page: Page, password: string): Promise<void> {
  await page.locator('#unlockPass:focus').waitFor()
  await page.keyboard.type(password)
  await page.keyboard.press('Enter')
}
