/**
 * Code that is loaded after the page's own module: modules, workers, plain scripts, texts. The page carries the digest of
 * every file of its build, and a deployed build runs nothing that the table does not cover, byte for byte.
 */
import { messageOf } from './errors.ts'

/** Set by the deployed build. A page that lost its table must refuse, not pass for a page in development. */
declare const __DEPLOYED__: boolean | undefined
const deployed = typeof __DEPLOYED__ !== 'undefined' && __DEPLOYED__

/** What only the page can do. Without one, in Node, there is no table. */
export interface PageFiles {
  /** The text of the page's import map. */
  importMap(): string | null | undefined
  /** Adds a plain script, says whether it loaded. */
  addScript(path: string, integrity: string | undefined): Promise<boolean>
  /** The address of the file that the page began to load ahead under a name like this. */
  preloaded(name: string): string | undefined
  /** What every late module needs beside its files. */
  beside?(): Promise<unknown>
}
let page: PageFiles = { importMap: () => undefined, addScript: async () => false, preloaded: () => undefined }
export function plugPageFiles(real: PageFiles): void {
  page = real
  table = undefined
}

let table: Map<string, string> | undefined

function absolute(path: string): string {
  return new URL(path, globalThis.location?.href).href
}

function readTable(): Map<string, string> {
  const found = new Map<string, string>()
  try {
    const { integrity } = JSON.parse(page.importMap() || '{}') as { integrity?: Record<string, string> }
    for (const [path, value] of Object.entries(integrity ?? {})) found.set(absolute(path), value)
  } catch (error) {
    console.error('Zelna: the integrity table is unreadable:', messageOf(error))
  }
  return found
}

/** True where only listed files may run. */
export function sriEnforced(): boolean {
  table ??= readTable()
  return deployed || table.size > 0
}

/** The integrity value of a file, nothing when it has none. */
export function dynSri(path: string): string | undefined {
  table ??= readTable()
  try {
    return table.get(absolute(path))
  } catch {
    return undefined
  }
}

/** The path of a file that the build named like this, with a digest behind it. */
export function sriNamed(name: string): string {
  table ??= readTable()
  const start = absolute(`/assets/${name}-`)
  return [...table.keys()].find((path) => path.startsWith(start)) ?? `/assets/${name}.json`
}

/** What a browser once kept of a broken copy on the server, it would give out for a year: then the server is asked. */
const fetchSound = (path: string, integrity: string | undefined): Promise<Response> =>
  integrity ? fetch(path, { integrity }).catch(() => fetch(path, { integrity, cache: 'reload' })) : fetch(path)

/** Fetches a file under its digest, so that a later load of the same immutable name finds the same bytes. */
export async function sriPrefetch(path: string): Promise<boolean> {
  const integrity = dynSri(path)
  if (!integrity) return !sriEnforced()
  try {
    return (await fetchSound(path, integrity)).ok
  } catch {
    return false
  }
}

/**
 * Loads a module of our own late: `await sriImport(() => import('./reader.ts'))`. The build adds the list of files that
 * this brings in; all are verified before any of them runs, also where the engine ignores the page's table.
 */
export async function sriImport<M>(load: () => Promise<M>, files: readonly string[] = []): Promise<M> {
  const beside = page.beside?.()
  beside?.catch(() => {})
  if (sriEnforced()) {
    const sound = files.length > 0 && (await Promise.all(files.map(sriPrefetch))).every(Boolean)
    if (!sound) throw new Error(`SRI: integrity check failed for ${files[0] ?? 'an unlisted module'}`)
  }
  await beside
  return load()
}

export async function sriScript(path: string): Promise<boolean> {
  const integrity = dynSri(path)
  if (!integrity && sriEnforced()) {
    console.error(`SRI: no integrity for ${path}`)
    return false
  }
  return page.addScript(path, integrity)
}

export async function sriText(path: string): Promise<string> {
  const integrity = dynSri(path)
  if (!integrity && sriEnforced()) throw new Error(`SRI: no integrity for ${path}`)
  const response = await fetchSound(path, integrity)
  if (!response.ok) throw new Error(`HTTP ${response.status} ${path}`)
  return response.text()
}

const workers = new Map<string, Promise<string>>()

/**
 * The address to start a worker from. Deployed, it names the verified text itself, so nothing is fetched a second time;
 * the file must therefore be whole: `import url from './kdf.worker.ts?worker&url'` gives one.
 */
export function sriWorkerUrl(path: string): Promise<string> {
  if (!sriEnforced()) return Promise.resolve(path)
  let url = workers.get(path)
  if (!url) {
    url = sriText(path).then((text) => URL.createObjectURL(new Blob([text], { type: 'text/javascript' })))
    workers.set(path, url)
    // A failure is not kept: the next call may find the network whole again.
    url.catch(() => workers.delete(path))
  }
  return url
}

/** Compiles code from bytes under their digest, while they arrive. */
export async function sriCode(path: string): Promise<WebAssembly.Module> {
  const integrity = dynSri(path)
  if (!integrity && sriEnforced()) throw new Error(`SRI: no integrity for ${path}`)
  // The digest goes with every fetch: engines bind no preload of this kind to one.
  try {
    return await WebAssembly.compileStreaming(fetchSound(path, integrity))
  } catch {
    // A server that names another type cannot be compiled from as it answers; the bytes are held to the same digest.
    const response = await fetchSound(path, integrity)
    if (!response.ok) throw new Error(`HTTP ${response.status} ${path}`)
    return WebAssembly.compile(await response.arrayBuffer())
  }
}

/** The core's compiled code, once it was verified: workers get it by message and fetch nothing. */
export let _wasmMod: WebAssembly.Module | null = null

/** Nothing in development, where the core brings its own copy. */
export async function compileCore(): Promise<WebAssembly.Module | undefined> {
  if (!sriEnforced()) return undefined
  const path = page.preloaded('zelna_wasm_bg')
  if (!path || !dynSri(path)) throw new Error('SRI: no integrity for the core')
  _wasmMod = await sriCode(path)
  return _wasmMod
}
