/** The account in a file, as people carry it from one device to another. */
import type { Page } from 'playwright-core'

/** A file of the page's own takes the place of one that a person would choose. */
export const chooseOwnFile = (page: Page): Promise<void> => page.evaluate(`void Object.assign(globalThis, {
  showSaveFilePicker: async () => (await navigator.storage.getDirectory()).getFileHandle('account', { create: true }),
})`)

/** The whole length, as the start of the file says it. */
export const statedSize = (file: Buffer): number => JSON.parse(file.subarray(12, 12 + file.readUInt32LE(8)).toString()).size

/** Of an account without a password: it gets this one. */
export async function exportAccount(page: Page, password: string): Promise<Buffer> {
  await chooseOwnFile(page)
  await page.locator('#btnExport').dispatchEvent('click')
  for (const id of ['#backA', '#backB']) await page.fill(id, password)
  await page.click('#backOk')
  await page.locator('.dialog .btn.primary').click()
  await page.waitForSelector('#mBkExp.show')
  await page.waitForSelector('#mBkExp', { state: 'hidden' })
  return Buffer.from(await page.evaluate(async () => {
    const file = await (await (await navigator.storage.getDirectory()).getFileHandle('account')).getFile()
    let text = ''
    for (const byte of new Uint8Array(await file.arrayBuffer())) text += String.fromCharCode(byte)
    return btoa(text)
  }), 'base64')
}

/** From the sheet that greets a new account. */
export async function importAccount(page: Page, file: Buffer, password: string): Promise<void> {
  await page.click('#pfHaveAcc')
  await page.waitForSelector('#mTransfer.show')
  await page.setInputFiles('#importFile', { name: 'account.zelnabak', mimeType: 'application/octet-stream', buffer: file })
  await page.fill('#backA', password)
  await page.click('#backOk')
}
