/** What a save costs whoever types meanwhile: `npm run bench saving`. */
import { fileURLToPath } from 'node:url'
import { figuresInPage } from './in-page.ts'
import { oldAccount } from './old.ts'
import type { SavingFigure } from './saving-figures.ts'
import { heading, ms, row } from './table.ts'

const module = fileURLToPath(new URL('saving-figures.ts', import.meta.url))
heading('One save, with 120 messages a chat')
// The page fetches the old account under this name once it has measured the new ones. Its figure
// comes last and is marked `old`, so it gets a label of its own instead of its number of contacts.
for (const { contacts, old, held, later, everyMessage } of await figuresInPage<SavingFigure[]>(module, { 'old.json': oldAccount().inner })) {
  row(old ? 'an account of some years' : `${contacts} contacts`, ms(held), `${ms(later)} at a time until the disk has it; ${ms(everyMessage)} for the text of every message`)
}
