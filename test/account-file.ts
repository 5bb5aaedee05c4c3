/** The account in a file, as people carry it from one device to another. */
import type { Page } from 'playwright-core'

export async function exportAccount(page: Page, password: string): Promise<Buffer> {
  // A file of the page's own takes the place of one that a person would choose.
  await page.evaluate(() => {
    Object.assign(globalThis, {
      showSaveFilePicker: async () => (await navigator.storage.getDirectory()).getFileHandle('account', { create: true }),
    })
  })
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
