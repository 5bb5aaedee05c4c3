/** What sealing costs an account that leaves, beside the browser's own store: `npm run bench backup`. `npm run carry` does it with 2 GB. */
import { fileURLToPath } from 'node:url'
import type { BackupFigures } from './backup-figures.ts'
import { figuresInPage } from './in-page.ts'
import { heading, row } from './table.ts'

const { mib, written, restored, read, put } = await figuresInPage<BackupFigures>(fileURLToPath(new URL('backup-figures.ts', import.meta.url)))
const rate = (ms: number): string => `${((1000 * mib) / ms).toFixed(0)} MiB/s`
heading(`An account with ${mib} MiB of files`)
row('into a backup', rate(written), `${rate(read)} to read them alone`)
row('and back from it', rate(restored), `${rate(put)} to write them alone`)
