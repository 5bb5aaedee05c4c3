/** What a save costs whoever types meanwhile: `npm run bench saving`. */
import { fileURLToPath } from 'node:url'
import { figuresInPage } from './in-page.ts'
import type { SavingFigure } from './saving-figures.ts'
import { heading, ms, row } from './table.ts'

heading('One save, with 120 messages a chat')
for (const { contacts, held, later, everyMessage } of await figuresInPage<SavingFigure[]>(fileURLToPath(new URL('saving-figures.ts', import.meta.url)))) {
  row(`${contacts} contacts`, ms(held), `${ms(later)} at a time until the disk has it; ${ms(everyMessage)} for the text of every message`)
}
