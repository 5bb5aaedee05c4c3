/** What development and deployment have in common. The page around the modules is made by scripts/page.ts. */
import { defineConfig } from 'vite'
import { coreImage } from './scripts/core-image.ts'
import { textsApart } from './scripts/languages.ts'
import { pictures } from './scripts/pictures.ts'
import { proving } from './scripts/proving.ts'

export default defineConfig({
  appType: 'custom',
  plugins: [coreImage(), pictures(), proving()],
  build: {
    target: 'es2022',
    // A small file turned into a data: address is one that the page's policy refuses.
    assetsInlineLimit: 0,
    // The page starts from one file, and that is a large one: no news to whoever tries Zelna.
    chunkSizeWarningLimit: 2000,
  },
  worker: { format: 'es', plugins: () => [coreImage(), textsApart()] },
})
