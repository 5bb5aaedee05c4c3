/** The figures of the crypto core, in Node and in Chromium: `npx tsx scripts/bench/core.ts`. Takes up to a minute. */
import { fileURLToPath } from 'node:url'
import { findChromium } from '../../test/chromium.ts'
import { figures, type Figure } from './core-figures.ts'
import { figuresInPage } from './in-page.ts'

function print(where: string, measured: readonly Figure[]): void {
  const ms = (value: number) => `${value < 10 ? value.toFixed(2) : value.toFixed(0)} ms`
  console.log(`\nThe core in ${where}`)
  for (const { name, ms: taken, beside, besideMs } of measured) {
    console.log(`  ${name.padEnd(58)} ${ms(taken).padStart(9)}   ${(taken / besideMs).toFixed(1).padStart(6)} × ${beside} (${ms(besideMs)})`)
  }
}

print(`Node ${process.versions.node}`, await figures())
if (findChromium()) print('Chromium', await figuresInPage<Figure[]>(fileURLToPath(new URL('core-figures.ts', import.meta.url))))
else console.log('\nNo Chromium here: set CHROMIUM to its path to see its figures too.')
