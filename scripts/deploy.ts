/**
 * The page as it is deployed. The order is the point: the service worker, whose digest the page's code holds; final files,
 * their digests, the table of digests, the digests of the two inline scripts, the page's policy; the signature over all of
 * them. Nothing may touch a file afterwards.
 */
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, minifySync, type Plugin, type Rolldown } from 'vite'
import { buildDecoys } from './decoys.ts'
import { configScript, namesFile, publisherKeys, type Flags, type KnownNames } from './flags.ts'
import { languageFiles, textsApart } from './languages.ts'
import { assemblePage, firstScript } from './page.ts'
import { signRelease } from './release.ts'

const ROOT = fileURLToPath(new URL('..', import.meta.url))
const HASHED = 'assets/[name]-[hash].js'

export interface Extras {
  /** The operator's secret one, as text; without it nothing is signed. */
  releaseKey?: string | undefined
  /** Without them the page offers no names. */
  names?: KnownNames | undefined
}

interface Late extends Omit<Extras, 'names'> {
  /** May still be on its way to the page's relays. */
  names?: Promise<KnownNames> | undefined
  isFirst?: boolean
}

export async function deployPage(out: string, flags: Flags, { releaseKey, names, isFirst }: Late = {}): Promise<void> {
  const [startFiles, known] = await Promise.all([buildFiles(out, isFirst), names])
  writePage(out, startFiles, flags, { releaseKey, names: known })
}

const WORKER = 'zelna-sw.js'

async function buildWorker(): Promise<string> {
  const [built] = (await build({
    root: ROOT,
    logLevel: 'warn',
    publicDir: false,
    define: { __PUBLISHER_KEYS__: JSON.stringify(publisherKeys()) },
    build: { write: false, lib: { entry: 'src/platform/worker/main.ts', name: 'zelna', formats: ['iife'], fileName: () => WORKER } },
  })) as Rolldown.RolldownOutput[]
  return (built!.output[0] as Rolldown.OutputChunk).code
}

/**
 * Everything but the page and its configuration. Answers with the files of the page's own module, that module first. `isFirst`: for a
 * network of the first registry of names.
 */
export async function buildFiles(out: string, isFirst = false): Promise<string[]> {
  const worker = await buildWorker()
  const workerDigest = createHash('sha256').update(worker).digest('base64')
  const { output } = (await build({
    root: ROOT,
    logLevel: 'warn',
    define: {
      __DEPLOYED__: 'true', __FIRST_REGISTRY__: String(isFirst), __PUBLISHER_KEYS__: JSON.stringify(publisherKeys()), __SW_SHA256__: JSON.stringify(workerDigest),
    },
    plugins: [lateModules(), plainImports(), textsApart(), languageFiles(), namesAlike()],
    build: {
      outDir: out,
      emptyOutDir: true,
      modulePreload: false,
      reportCompressedSize: false,
      rolldownOptions: {
        input: { zelna: 'src/app/main.ts', style: 'page/style.css' },
        // A folder's door does nothing by itself: what only a late module takes from it is loaded with that module.
        treeshake: { moduleSideEffects: [{ test: /\/src\/.*\/index(\.view)?\.ts$/, sideEffects: false }] },
        output: { entryFileNames: HASHED, chunkFileNames: HASHED, assetFileNames: 'assets/[name]-[hash][extname]' },
      },
    },
  })) as Rolldown.RolldownOutput
  await buildDecoys(out)
  // Without its digest in the page any worker would be let in.
  if (!output.some((file) => file.type === 'chunk' && file.code.includes(workerDigest))) throw new Error("the page lacks its worker's digest")
  writeFileSync(join(out, WORKER), worker)
  const module = output.find((file) => file.type === 'chunk' && file.isEntry && file.name === 'zelna') as Rolldown.OutputChunk
  return [module.fileName, ...module.imports].map((file) => `/${file}`)
}

/** For files that are final: may be called again for other relays. */
export function writePage(out: string, startFiles: readonly string[], flags: Flags, { releaseKey, names }: Extras = {}): void {
  const { html, problems } = assemblePage()
  if (problems.length) throw new Error(problems.join('\n'))
  const write = (name: string, extension: string, text: string): string => {
    const path = `/assets/${name}-${createHash('sha256').update(text).digest('hex').slice(0, 8)}.${extension}`
    writeFileSync(join(out, path), text)
    return path
  }
  // Not in the configuration, which every start reads: names come later, and not for everybody.
  const configFile = write('config', 'js', configScript({ ...flags, ...(names && { ZELNA_NAMES: write('names', 'txt', namesFile(names)) }) }))

  const digests = new Map(readdirSync(join(out, 'assets')).map((name) => [`/assets/${name}`, digest(readFileSync(join(out, 'assets', name)), 'sha384')]))
  const table = [...digests].filter(([path]) => /\.(js|json|wasm|txt)$/.test(path))
  const find = (name: RegExp) => [...digests.keys()].find((path) => name.test(path))
  const style = find(/\/style-[^/]*\.css$/)
  const core = find(/\/zelna_wasm_bg-/)
  if (!table.length || !style || !core) throw new Error('the build lacks its modules, its style or the core')

  const attributes = (path: string) => `="${path}" integrity="${digests.get(path)}"`
  const importMap = JSON.stringify({ integrity: Object.fromEntries(table) })
  const prepaint = minifySync('prepaint.js', firstScript()).code.trim()
  const head = [
    `<meta http-equiv="Content-Security-Policy" content="${policy([importMap, prepaint], flags)}">`,
    `<script type="importmap">${importMap}</script>`,
    `<script>${prepaint}</script>`,
    `<link rel="stylesheet" href${attributes(style)}>`,
    ...startFiles.map((path) => `<link rel="modulepreload" href${attributes(path)}>`),
    `<link rel="preload" as="fetch" type="application/wasm" crossorigin href="${core}">`,
  ]
  const scripts = [`<script src${attributes(configFile)}></script>`, `<script type="module" src${attributes(startFiles[0]!)}></script>`]
  // A first visit pays for each indent. Replacements as functions: a "$" in a script is a "$".
  const page = html.replace(/\n\s+/g, '\n').replace('%head%', () => head.join('\n  ')).replace('%scripts%', () => scripts.join('\n  '))
  writeFileSync(join(out, 'index.html'), page)
  if (releaseKey) signRelease(out, releaseKey, names?.checkpoint)
}

function digest(bytes: Buffer | string, algorithm: 'sha256' | 'sha384'): string {
  return `${algorithm}-${createHash(algorithm).update(bytes).digest('base64')}`
}

function policy(inlineScripts: string[], flags: Flags): string {
  const hashes = inlineScripts.map((script) => `'${digest(script, 'sha256')}'`).join(' ')
  const addresses = `${flags.ZELNA_PUSH_URL ?? ''} ${flags.ZELNA_RELAY_FALLBACK_URLS ?? ''}`.split(/\s+/).filter(Boolean)
  const others = [...new Set(addresses.map((address) => new URL(address).origin))]
  return [
    "default-src 'self'",
    `script-src 'self' 'wasm-unsafe-eval' ${hashes}`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    ['connect-src', "'self'", 'ws:', 'wss:', 'blob:', ...others].join(' '),
    "object-src 'none'",
    "worker-src 'self' blob:",
    "media-src 'self' blob:",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
}

/**
 * `sriImport(() => import('./x.ts'))` and `lateRoom(() => import('./x.ts'))` have to know every file that the module brings
 * along. Their names carry digests, so the list is written while the names are still placeholders, or a changed file would
 * hide behind an unchanged name.
 */
function lateModules(): Plugin {
  const mark = '__LATE_FILES__'
  return {
    name: 'zelna-late-modules',
    transform(code) {
      const marked = code.replace(/(\b(?:sriImport|lateRoom|rareRoom)\(\s*\(\)\s*=>\s*import\([^()]+\))\s*,?\s*\)/g, `$1, ${mark})`)
      return marked === code ? undefined : { code: marked, map: null }
    },
    renderChunk(code, chunk, _options, { chunks }) {
      const broughtBy = (file: string, files = new Set<string>()): Set<string> => {
        if (files.has(file)) return files
        files.add(file)
        for (const next of chunks[file]?.imports ?? []) broughtBy(next, files)
        return files
      }
      // Whoever calls runs already, with all that it came with: a press must not wait for them again.
      const here = broughtBy(chunk.fileName)
      const marked = code.replace(new RegExp(`(import\\(["'\`]\\./([^"'\`]+)["'\`]\\)[^]{0,80}?)${mark}`, 'g'), (_all, call: string, name: string) => {
        const late = join(chunk.fileName, '..', name)
        const files = [...broughtBy(late)].filter((file) => file === late || !here.has(file))
        return call + JSON.stringify(files.map((file) => `/${file}`))
      })
      if (marked.includes(mark)) this.error('a late module was not found: write sriImport(() => import("./file.ts"))')
      return marked === code ? undefined : { code: marked, map: null }
    },
  }
}

/** Late files bring no styles and are fetched by ourselves: the bundler's own helper for that would be loaded by every start for nothing. */
function plainImports(): Plugin {
  return {
    name: 'zelna-plain-imports',
    enforce: 'pre',
    load: (id) => (id === '\0vite/preload-helper.js' ? 'export const __vitePreload = (load) => load()' : undefined),
  }
}

/**
 * Files that come late take hundreds of things from the first one. Each has a name inside of it and another one outside; with one
 * for both every start loads two kilobytes less.
 */
function namesAlike(): Plugin {
  const pairs = (list: string): [theirs: string, ours: string][] => list.split(',').filter(Boolean).map((entry) => {
    const [theirs, ours = theirs] = entry.trim().split(' as ') as [string, string?]
    return [theirs, ours]
  })
  return {
    name: 'zelna-names-alike',
    generateBundle(_options, files) {
      const chunks = Object.values(files).filter((file) => file.type === 'chunk')
      const first = chunks.find(({ isEntry, name }) => isEntry && name === 'zelna')!
      const inside = new Map<string, string>()
      first.code = first.code.replace(/export\{([^{}]*)\}(?=;?\s*$)/, (_all, list: string) => {
        for (const [local, exported] of pairs(list)) inside.set(exported, local)
        return `export{${[...new Set(inside.values())].join()}}`
      })
      const from = `"./${basename(first.fileName)}"`
      for (const chunk of chunks) {
        if (chunk === first || !chunk.code.includes(from)) continue
        let imports = 0
        chunk.code = chunk.code.replace(/import\{([^{}]*)\}from("[^"]+")/g, (all, list: string, file: string) => {
          if (file !== from) return all
          imports++
          return `import{${pairs(list).map(([exported, local]) => `${inside.get(exported)} as ${local}`).join()}}from${file}`
        })
        if (imports !== chunk.code.split(from).length - 1) this.error(`${chunk.fileName} takes from the first file in a way that is not known here`)
      }
    },
  }
}
