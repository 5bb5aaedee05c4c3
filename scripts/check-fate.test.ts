/*
 * Asks the real compiler about a one-line function that holds a message, and hands what it prints
 * to adviceOnMarks, so both the refusal and the advice are tested on true output. The second table
 * gives source text to readMarks, which only parses, so nothing in those lines has to be declared.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { adviceOnMarks, readMarks } from './check-fate.ts'

const ROOT = fileURLToPath(new URL('..', import.meta.url))

/** What the compiler says of a line that has a message `m` in its hand. */
function compile(line: string): string {
  const folder = mkdtempSync(join(tmpdir(), 'fate-'))
  try {
    const file = join(folder, 'a.ts')
    writeFileSync(file, `import type { Message } from '${join(ROOT, 'src/state/types.ts')}'\nexport function f(m: Message): void {\n  ${line}\n}\n`)
    // The import above names a .ts file, which the compiler accepts only with
    // --allowImportingTsExtensions, and that flag in turn needs a run that emits no JavaScript.
    const flags = ['--ignoreConfig', '--noEmit', '--strict', '--skipLibCheck', '--allowImportingTsExtensions', '--module', 'esnext', '--moduleResolution', 'bundler', '--target', 'es2022']
    return spawnSync(process.execPath, [join(ROOT, 'node_modules/typescript7/bin/tsc'), ...flags, file], { encoding: 'utf8' }).stdout
  } finally {
    rmSync(folder, { recursive: true })
  }
}

test.each([
  ['m.failed = true', true],
  ['delete m.pending', true],
  ['m.gFail = []', true],
  ['if (m.failed) delete m.psk', false],
])('%s outside the owner is refused, with what to do instead: %s', (line, refused) => {
  const said = compile(line)
  // An accepted line prints nothing, so the advice is undefined and becomes false. A refused one
  // must fail with TS2540 or TS2704: any other error, such as a broken import, gives [true, false]
  // and fails the test.
  expect([said !== '', adviceOnMarks(said)?.includes('markStopped(m)') ?? false]).toEqual([refused, refused])
})

// A renamed binding counts by the property it reads: `st: mark` is found as st, and the later uses
// of failed and mark are plain identifiers that add nothing. An array pattern reads by position,
// so [st] is no mark.
test.each([
  ['if (m.pending) paint()', 1],
  ['messages.filter(({ failed, st: mark }) => failed || mark)', 2],
  ["if (fateOf(m) === 'waits') paint(t('msg.pending'))", 0],
  ['const [st] = marks', 0],
])('a screen asks in one word what became of a message: %s', (source, found) => {
  const problems = readMarks('src/ui/a.view.ts', source)
  expect(problems).toHaveLength(found)
  for (const problem of problems) expect(problem).toContain('fateOf(m)')
})
