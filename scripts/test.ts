/** `npm test`: the checks, the unit tests, and people in real browsers, as far as five minutes go. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { runChecks } from './checks.ts'
import { runTests } from './tests.ts'

// A file of which nothing would run costs seconds all the same: it is loaded with all that it needs.
const long = readdirSync('test', { recursive: true, encoding: 'utf8' }).map((name) => join('test', name))
  .filter((file) => file.endsWith('.test.ts') && readFileSync(file, 'utf8').startsWith('// @module-tag long\n'))
const checks = await runChecks()
const passed = checks.filter(({ sound }) => sound).length
await runTests(['--tagsFilter=!long', ...long.map((file) => `--exclude=${file}`)], { passed, failed: checks.length - passed })
