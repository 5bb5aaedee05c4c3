/** Runs the tests, and those once more that a busy machine may have broken. The last line counts. */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findChromium } from '../test/chromium.ts'
import { Plain } from './setting.ts'
import { settle, toRepeat, type Tally } from './tally.ts'

/** `passed` and `failed`: what was checked before. */
export function runTests(args: readonly string[], { passed, failed } = { passed: 0, failed: 0 }): void {
  process.env.CHROMIUM = findChromium() ?? installChromium()
  const first = tallyOf([...args, ...process.argv.slice(2)])
  const doubtful = toRepeat(first)
  if (doubtful.length) console.log(`Once more, alone: ${doubtful.join(', ')}`)
  const end = settle(first, doubtful.length ? tallyOf([...args, '--project=!unit', '--no-file-parallelism', ...doubtful]) : undefined)
  for (const file of end.onlyAlone) console.log(`passed only alone: ${file}`)
  const seconds = Math.round(performance.now() / 1000)
  console.log(`${Math.floor(seconds / 60)} min ${seconds % 60} s`)
  console.log(`${passed + end.passed} passed, ${failed + end.failed} failed`)
  process.exitCode = failed + end.failed ? 1 : 0
}

function tallyOf(args: readonly string[]): Tally {
  const home = mkdtempSync(join(tmpdir(), 'zelna-test-'))
  const file = join(home, 'tally.json')
  try {
    spawnSync(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', '--reporter=default', '--reporter=./scripts/tally.ts', ...args], {
      stdio: 'inherit', env: { ...process.env, ZELNA_TALLY: file },
    })
    return JSON.parse(readFileSync(file, 'utf8')) as Tally
  } catch {
    // It ended before its tests did.
    return { files: [], stray: 1 }
  } finally {
    rmSync(home, { recursive: true, force: true })
  }
}

function installChromium(): string {
  const line = install('chromium')
  const path = findChromium()
  if (!path) throw new Plain(`The tests need Chromium: set CHROMIUM to its path, or on Debian run: ${line}`)
  return path
}

/** Debian's packages, where one may: as root, or by a sudo that asks for the password. Returns the line that does it by hand. */
export function install(packages: string): string {
  const command = `apt-get update && apt-get install --yes --no-install-recommends ${packages}`
  const works = (program: string, ...args: string[]): boolean => spawnSync(program, args, { stdio: 'ignore' }).status === 0
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo']
  const may = !asRoot.length || works('sudo', '-n', 'true') || (process.stdin.isTTY && works('sudo', '-V'))
  if (may && works('apt-get', '-v')) {
    console.log(`Installing ${packages}, which the tests need…`)
    const [program, ...args] = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'sh', '-c', `(${command}) >/dev/null`]
    spawnSync(program!, args, { stdio: 'inherit' })
  }
  return `sudo sh -c '${command}'`
}
