/**
 * Code that can be evaluated many times in one process, each time with a state, a clock and a chance of its own: what it
 * reads as globals is handed in as arguments.
 */
import { createRequire } from 'node:module'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { build, type Plugin, type Rollup } from 'vite'

const root = fileURLToPath(new URL('../..', import.meta.url))

/** Globals that a bundle takes from its caller. */
export interface Globals {
  Date: DateConstructor
  Math: Math
  performance: Pick<Performance, 'now'>
  crypto: Pick<Crypto, 'getRandomValues' | 'subtle'>
  console: Pick<Console, 'log' | 'info' | 'warn' | 'error'>
  setTimeout: unknown
  clearTimeout: unknown
  setInterval: unknown
  clearInterval: unknown
}
const NAMES = [
  'Date', 'Math', 'performance', 'crypto', 'console', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval',
] as const satisfies (keyof Globals)[]

export type Evaluate<T> = (globals: Globals) => T

/** `external`: packages given by the caller instead of being bundled, one instance for everybody. */
export async function bundle<T>(entry: string, external: Record<string, unknown>, plugins: Plugin[] = []): Promise<Evaluate<T>> {
  const result = await build({
    root, configFile: false, logLevel: 'warn', plugins,
    define: { __FIRST_REGISTRY__: 'false', 'import.meta.url': JSON.stringify(pathToFileURL(`${root}/${entry}`).href) },
    ssr: { noExternal: true },
    build: {
      ssr: `${root}/${entry}`, write: false, minify: false, target: 'node20',
      rollupOptions: { external: Object.keys(external), output: { format: 'cjs', codeSplitting: false } as Rollup.OutputOptions },
    },
  })
  const [first] = Array.isArray(result) ? result : [result]
  const chunk = (first as Rollup.RollupOutput).output.find((part) => part.type === 'chunk' && part.isEntry)
  if (chunk?.type !== 'chunk') throw new Error(`${entry}: no code came out`)
  const run = new Function('require', 'module', 'exports', ...NAMES, `${chunk.code}\n//# sourceURL=${entry}`)
  const node = createRequire(`${root}/${entry}`)
  const require = (name: string): unknown => external[name] ?? node(name)
  return (globals) => {
    const module = { exports: {} }
    run(require, module, module.exports, ...NAMES.map((name) => globals[name]))
    return module.exports as T
  }
}
