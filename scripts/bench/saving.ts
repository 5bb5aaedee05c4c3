/** What a save costs whoever types meanwhile: `npm run bench saving`. */
import { fileURLToPath } from 'node:url'
import { figuresInPage } from './in-page.ts'
import type { SavingFigure } from './saving-figures.ts'

const ms = (value: number) => `${value.toFixed(1)} ms`.padStart(10)
console.log('One save, with 120 messages a chat')
for (const { contacts, held, everyMessage } of await figuresInPage<SavingFigure[]>(fileURLToPath(new URL('saving-figures.ts', import.meta.url)))) {
  console.log(`  ${`${contacts} contacts`.padEnd(46)}${ms(held)}   ${ms(everyMessage).trim()} for the text of every message`)
}
