/** `npm run check`: types, awaited promises, imports, texts and styles, in a few seconds. */
import { runChecks } from './checks.ts'

process.exitCode = (await runChecks()).some(({ sound }) => !sound) ? 1 : 0
