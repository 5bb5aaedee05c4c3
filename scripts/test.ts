/** `npm test`: the checks, the unit tests, then people in real browsers. The last line counts. */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findChromium } from '../test/chromium.ts'
import { runChecks } from './checks.ts'
import { Plain } from './setting.ts'

process.env.CHROMIUM = findChromium() ?? installChromium()

const checks = await runChecks()
const home = mkdtempSync(join(tmpdir(), 'zelna-test-'))
const report = join(home, 'report.json')
const { status } = spawnSync(process.execPath, [
  'node_modules/vitest/vitest.mjs', 'run', '--reporter=default', '--reporter=json', `--outputFile=${report}`, ...process.argv.slice(2),
], { stdio: 'inherit' })

let passed = checks.filter(({ sound }) => sound).length
let failed = checks.length - passed
try {
  const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8')) as Record<string, number>
  passed += numPassedTests!
  // A file that cannot be loaded has no test that could fail.
  failed += numFailedTests! || (status === 0 ? 0 : 1)
} catch {
  failed += 1
}
rmSync(home, { recursive: true, force: true })
console.log(`${passed} passed, ${failed} failed`)
process.exitCode = failed ? 1 : 0

/** Only a machine that exists for one run gets a browser unasked. */
function installChromium(): string {
  const command = 'apt-get update && apt-get install --yes --no-install-recommends chromium'
  if (!process.env.CI) throw new Plain(`The tests need Chromium: set CHROMIUM to its path, or on Debian run: sudo sh -c '${command}'`)
  console.log('Installing Chromium…')
  spawnSync('sh', ['-c', `${command} >/dev/null`], { stdio: 'inherit', env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } })
  const path = findChromium()
  if (!path) throw new Plain('Chromium could not be installed.')
  return path
}
