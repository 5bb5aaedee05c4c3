import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { expect, test } from 'vitest'
import { diskCalls } from '../scripts/simulation/disk-calls.ts'
import { openChromium } from './chromium.ts'

test('a browser’s own store answers as those of simulations and unit tests do', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'zelna-disk-'))
  const browser = await openChromium(profile)
  try {
    const page = browser.context.pages()[0]!
    await page.route('**', (route) => route.fulfill({ contentType: 'text/html', body: '<!doctype html>' }))
    await page.goto('http://localhost/')
    // Bytes would come out of a page as something else.
    const words = (said: object): unknown => JSON.parse(JSON.stringify(said))
    const inPage = JSON.parse(await page.evaluate(`(${diskCalls})(indexedDB, IDBKeyRange).then((said) => JSON.stringify(said))`))
    expect(inPage).toEqual(words(await diskCalls(new IDBFactory(), IDBKeyRange)))
  } finally {
    await browser.close()
    rmSync(profile, { recursive: true, force: true })
  }
})
