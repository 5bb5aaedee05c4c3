/** How long a photo takes from the press until it is small and clean: `npm run bench photos`. */
import { fileURLToPath } from 'node:url'
import { figuresInPage } from './in-page.ts'
import type { PhotoFigures } from './photos-figures.ts'
import { heading, ms, row } from './table.ts'

const { megapixels, prepared, redrawn } = await figuresInPage<PhotoFigures>(fileURLToPath(new URL('photos-figures.ts', import.meta.url)))
heading(`A photo of ${megapixels} megapixels`)
row('made small and clean', ms(prepared), `${ms(redrawn)} for the browser to open it and write it anew`)
