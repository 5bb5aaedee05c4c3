/** The figures of the crypto core, in Node and in Chromium. Takes up to a minute. */
import { fileURLToPath } from 'node:url'
import { findChromium } from '../../test/chromium.ts'
import { figures, type Figure } from './core-figures.ts'
import { figuresInPage } from './in-page.ts'
import { heading, ms, row } from './table.ts'

function print(where: string, measured: readonly Figure[]): void {
  heading(`The core in ${where}`)
  for (const { name, ms: taken, beside, besideMs } of measured) {
    row(name, ms(taken), `${(taken / besideMs).toFixed(1)} × ${beside} (${ms(besideMs)})`)
  }
}

print(`Node ${process.versions.node}`, await figures())
if (findChromium()) print('Chromium', await figuresInPage<Figure[]>(fileURLToPath(new URL('core-figures.ts', import.meta.url))))
else heading('No Chromium here: set CHROMIUM to its path to see its figures too.')
