/**
 * Keeps the house standing: who may import whom. Read the floors from top to bottom; a folder imports only what stands
 * above it. Tests beside the code may look anywhere, they carry no weight.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import ts from 'typescript'

const FLOORS = [
  'base', 'decoys', 'wire', 'core', 'registry', 'kit', 'glass', 'optical', 'state', 'vault', 'store', 'media', 'net', 'messaging', 'chats', 'contacts', 'lock', 'viewer',
  // The features' own line: where one needs another, the needed one stands first.
  // What people edit, record and watch stands below the files it is sent with; `media`, bytes in and clean bytes out, above all.
  'files', 'groups', 'channels', 'photos', 'voice', 'calls', 'video', 'backup', 'platform', 'transport', 'updater', 'android', 'desktop', 'names', 'wallet',
  'ui', 'debug', 'app',
]

/** What relays run too: no screen, no text, no device. */
const SHARED = ['wire', 'core', 'registry']

/** What of `base` knows neither screens nor texts nor this device: all that these may build on. */
const PURE_BASE = ['bytes.ts', 'errors.ts', 'pieces.ts', 'signal.ts', 'time.ts']

export interface Import {
  from: string
  to: string
  /** Gone when the code runs: counts for the floors, not for a cycle of files. */
  typeOnly: boolean
}

export function findBreaches(imports: readonly Import[], hasDoor: (folder: string) => boolean): string[] {
  return [...imports.flatMap((entry) => breachOf(entry, hasDoor) ?? []), ...findCycles(imports)]
}

function breachOf({ from, to }: Import, hasDoor: (folder: string) => boolean): string | undefined {
  const [, home, name] = roomOf(from)
  const [, other, file] = roomOf(to)
  const breach = `${from} imports ${to}: `
  if (home === 'relay') {
    if (['relay', 'base', ...SHARED].includes(other)) return undefined
    return `${breach}a relay takes base, wire, core and registry only. Move what both need up into one of them.`
  }
  if (other === 'relay') return `${breach}the client never runs relay code. What both need lives in src/wire.`
  if (!FLOORS.includes(home)) return `${from}: src/${home} has no floor yet. Give it its place in scripts/check-imports.ts.`

  if (isLogic(from) && to.endsWith('.view.ts')) {
    return `${breach}logic never imports a screen. Declare what you need as a port in ${home}/ports.ts and let src/app `
      + `plug the screen in; notices, questions and repaints go through src/base/screens.ts.`
  }
  if (home === other) {
    if (/^index(\.view)?\.ts$/.test(file) && !/^index(\.view)?\.ts$/.test(name)) {
      return `${breach}that is your own folder's door. Import the file that holds what you need.`
    }
    return undefined
  }
  if (SHARED.includes(home) && other === 'base' && !PURE_BASE.includes(file)) {
    return `${breach}wire, core and registry take only the pure files of base (${PURE_BASE.join(', ')}). Hand the rest in as an argument.`
  }
  if (FLOORS.indexOf(other) > FLOORS.indexOf(home)) {
    return `${breach}${other} stands below ${home}. Move the helper or type up to where both reach it, or declare a port `
      + `in ${home}/ports.ts and let src/app plug it in.`
  }
  // A part that comes late has a door of its own inside the folder.
  if (hasDoor(other) && !/(^|\/)index(\.view)?\.ts$|\.worker\.ts$/.test(file)) {
    return `${breach}others come in by the door. Import src/${other}/index.ts (screens: index.view.ts, threads: a `
      + `.worker.ts by its address), and export it there by name.`
  }
  return undefined
}

/** `src/app` is where logic and screens are joined. */
function isLogic(path: string): boolean {
  return !path.endsWith('.view.ts') && roomOf(path)[1] !== 'app'
}

/** "src/net/pool/rank.ts" is file "pool/rank.ts" of room "net". */
function roomOf(path: string): [path: string, room: string, file: string] {
  const steps = path.split('/')
  const start = steps[0] === 'src' ? 1 : 0
  return [path, steps[start]!, steps.slice(start + 1).join('/')]
}

function findCycles(imports: readonly Import[]): string[] {
  const next = new Map<string, string[]>()
  for (const { from, to, typeOnly } of imports) {
    if (!typeOnly) next.set(from, [...(next.get(from) ?? []), to])
  }
  const cycles: string[] = []
  const done = new Set<string>()
  const road: string[] = []
  const walk = (file: string): void => {
    const at = road.indexOf(file)
    if (at >= 0) {
      cycles.push(`${[...road.slice(at), file].join(' → ')}: a circle. Move what both ends need into a file of its own, `
        + `or hand it in as an argument.`)
      return
    }
    if (done.has(file)) return
    road.push(file)
    for (const neighbour of next.get(file) ?? []) walk(neighbour)
    road.pop()
    done.add(file)
  }
  for (const file of next.keys()) walk(file)
  return cycles
}

/** Static, dynamic and re-exporting imports of one source text that point at files of the house. */
export function readImports(file: string, source: string): Import[] {
  const found: Import[] = []
  const add = (specifier: ts.Node | undefined, typeOnly: boolean): void => {
    if (!specifier || !ts.isStringLiteralLike(specifier) || !specifier.text.startsWith('.')) return
    const to = join(dirname(file), specifier.text.replace(/\?.*$/, ''))
    if (to.endsWith('.ts')) found.push({ from: file, to, typeOnly })
  }
  const visit = (node: ts.Node): void => {
    if (ts.isImportDeclaration(node)) add(node.moduleSpecifier, node.importClause?.phaseModifier === ts.SyntaxKind.TypeKeyword)
    else if (ts.isExportDeclaration(node)) add(node.moduleSpecifier, node.isTypeOnly)
    else if (ts.isImportTypeNode(node) && ts.isLiteralTypeNode(node.argument)) add(node.argument.literal, true)
    else if (ts.isCallExpression(node) && node.expression.kind === ts.SyntaxKind.ImportKeyword) add(node.arguments[0], false)
    ts.forEachChild(node, visit)
  }
  visit(ts.createSourceFile(file, source, ts.ScriptTarget.Latest))
  return found
}

export function checkImports(root = fileURLToPath(new URL('..', import.meta.url))): string[] {
  const files = ['src', 'relay'].flatMap((top) =>
    existsSync(join(root, top)) ? readdirSync(join(root, top), { recursive: true, encoding: 'utf8' }).map((file) => join(top, file)) : [])
  const imports = files
    .filter((file) => file.endsWith('.ts') && !/\.test\.ts$/.test(file))
    .flatMap((file) => readImports(file, readFileSync(join(root, file), 'utf8')))
  const hasDoor = (folder: string) => ['index.ts', 'index.view.ts'].some((door) => existsSync(join(root, 'src', folder, door)))
  return findBreaches(imports, hasDoor)
}
