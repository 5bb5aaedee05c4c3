/** `npm run check`: types and imports, in two seconds. */
import { spawnSync } from 'node:child_process'
import { checkImports } from './check-imports.ts'

const types = spawnSync(process.execPath, ['node_modules/typescript7/bin/tsc', '--noEmit'], { stdio: 'inherit' })
const breaches = checkImports()
for (const breach of breaches) console.error(breach)
process.exitCode = types.status || breaches.length ? 1 : 0
