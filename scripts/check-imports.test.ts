/*
 * Holds the import rules against small sources that exist only as strings: readImports turns each
 * into entries, and findBreaches judges them. Paths matter here, not files, since nothing is
 * opened. The last test alone writes a real tree, because checkImports looks on the disk for the
 * folders and their doors.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { checkImports, findBreaches, readImports } from './check-imports.ts'

/**
 * Each folder is taken to have a door, so a row about another rule must be caught before the door
 * rule, which comes last.
 */
const breaches = (file: string, source: string) => findBreaches(readImports(file, source), () => true)

test.each([
  ['a folder further down', 'src/net/pool.ts', "import { renderChat } from '../ui/index.ts'", 'ui stands below net'],
  ['a type from further down', 'src/net/pool.ts', "import type { Chat } from '../ui/index.ts'", 'ui stands below net'],
  ['a screen from logic', 'src/net/pool.ts', "import { openModal } from '../kit/index.view.ts'", 'never imports a screen'],
  ['a dynamic import', 'src/files/send.ts', "await import('./send.view.ts')", 'never imports a screen'],
  ['past the door', 'src/net/pool.ts', "import { seal } from '../core/seal.ts'", 'src/core/index.ts'],
  ['through the own door', 'src/net/pool.ts', "import { rank } from './index.ts'", 'your own folder'],
  ['texts from the core', 'src/core/seal.ts', "import { t } from '../base/text.ts'", 'pure files of base'],
  ['the client from a relay', 'relay/main.ts', "import { state } from '../src/state/state.ts'", 'base, wire, core and registry only'],
  ['a relay from the client', 'src/net/pool.ts', "import { store } from '../../relay/store.ts'", 'never runs relay code'],
  ['a folder nobody placed', 'src/misc/x.ts', "import { hex } from '../base/bytes.ts'", 'no floor yet'],
])('refuses %s and says what to do', (_case, file, source, says) => {
  // Exactly one breach per import, as the first rule that fits returns. Order decides which:
  // ./send.view.ts lies in the importer's own folder, yet is refused, because the rule on screens
  // is asked before the one that lets neighbours through.
  expect(breaches(file, source)).toEqual([expect.stringContaining(says)])
})

test('lets through what the house is built for', () => {
  expect(breaches('src/net/pool.ts', "import { seal } from '../core/index.ts'; import { rank } from './rank.ts'")).toEqual([])
  expect(breaches('src/ui/chat.view.ts', "import { openModal } from '../kit/index.view.ts'")).toEqual([])
  expect(breaches('relay/main.ts', "import { split } from '../src/wire/index.ts'")).toEqual([])
})

test('finds a circle of files, but not one made of types alone', () => {
  // Three files that import each other in turn, where only the last link varies.
  const circle = (back: string) => findBreaches([
    ...readImports('src/net/a.ts', "import { b } from './b.ts'"),
    ...readImports('src/net/b.ts', "import { c } from './c.ts'"),
    ...readImports('src/net/c.ts', back),
  ], () => true)
  // The walk starts at a.ts, the first key, and meets it again with a, b and c on its road. All
  // three are then done, so starting from b or c does not report the circle again.
  expect(circle("import { a } from './a.ts'")).toEqual([
    expect.stringContaining('src/net/a.ts → src/net/b.ts → src/net/c.ts → src/net/a.ts'),
  ])
  // A type import is left out of the graph of files, so c.ts leads nowhere. The floors would still
  // count it.
  expect(circle("import type { A } from './a.ts'")).toEqual([])
})

test('a folder that holds screens alone is entered by its door too', () => {
  const root = mkdtempSync(join(tmpdir(), 'zelna-imports-'))
  // ui has index.view.ts but no index.ts, and either makes a door. The importer sits in app, which
  // may import screens and stands on the last floor, so only the door rule is left to object.
  // There is no relay folder, which checkImports passes over.
  const files = { 'src/ui/index.view.ts': '', 'src/ui/list.view.ts': '', 'src/app/main.ts': "import { list } from '../ui/list.view.ts'" }
  for (const [file, source] of Object.entries(files)) {
    mkdirSync(dirname(join(root, file)), { recursive: true })
    writeFileSync(join(root, file), source)
  }
  expect(checkImports(root)).toEqual([expect.stringContaining('others come in by the door')])
  rmSync(root, { recursive: true })
})
