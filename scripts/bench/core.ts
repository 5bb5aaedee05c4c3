/** The figures of the crypto core, in Node and in Chromium: `npx tsx scripts/bench/core.ts`. Takes up to a minute. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { coreInit } from '../../src/core/index.ts'
import { findChromium, openChromium } from '../../test/chromium.ts'
import { servePage } from '../serve.ts'
import { measureCore, type Figure } from './core-figures.ts'

function print(where: string, figures: readonly Figure[]): void {
  const ms = (value: number) => `${value < 10 ? value.toFixed(2) : value.toFixed(0)} ms`
  console.log(`\nThe core in ${where}`)
  for (const { name, ms: taken, beside, besideMs } of figures) {
    console.log(`  ${name.padEnd(58)} ${ms(taken).padStart(9)}   ${(taken / besideMs).toFixed(1).padStart(6)} × ${beside} (${ms(besideMs)})`)
  }
}

async function inChromium(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
  try {
    const figures = fileURLToPath(new URL('core-figures.ts', import.meta.url))
    const core = fileURLToPath(new URL('../../src/core/index.ts', import.meta.url))
    writeFileSync(join(folder, 'index.html'), '<!doctype html><title>core</title><script type="module" src="/page.ts"></script>')
    writeFileSync(join(folder, 'page.ts'), `
      import { coreInit } from ${JSON.stringify(core)}
      import { measureCore } from ${JSON.stringify(figures)}
      window.figures = coreInit().then(measureCore)
    `)
    await build({ root: folder, configFile: false, logLevel: 'error', build: { target: 'es2022', outDir: join(folder, 'built') } })
    const server = await servePage(join(folder, 'built'), 0)
    const browser = await openChromium(join(folder, 'profile'))
    try {
      const page = await browser.context.newPage()
      await page.goto(`http://localhost:${(server.address() as AddressInfo).port}/`)
      return await page.evaluate<Figure[]>('window.figures')
    } finally {
      await browser.close()
      server.close()
    }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

await coreInit()
print(`Node ${process.versions.node}`, await measureCore())
if (findChromium()) print('Chromium', await inChromium())
else console.log('\nNo Chromium here: set CHROMIUM to its path to see its figures too.')
