/**
 * `import url from './prover.worker.ts?proving'`: the thread that proves payments, with its library in one file. The library
 * is sixteen megabytes of finished code, so it is joined to the thread's program as text: no bundler has to read it.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { build, type Plugin, type Rolldown } from 'vite'
import { editLibrary, LIBRARY } from '../relay/names/money/library.ts'

const ASKED = /\?proving$/
const SERVED = '/prover.js'

export function proving(): Plugin {
  let isServed = false
  let worker = ''
  return {
    name: 'zelna-proving',
    enforce: 'pre',
    configResolved(config) {
      isServed = config.command === 'serve'
    },
    configureServer(server) {
      server.middlewares.use(SERVED, (_request, response) => {
        void provingThread(worker).then((code) => response.setHeader('content-type', 'text/javascript').end(code))
      })
    },
    async load(id) {
      if (!ASKED.test(id)) return undefined
      // Kept for the development server, which builds the thread from this path when the browser
      // asks for it. The import is loaded before that, so the path is there in time.
      worker = id.replace(ASKED, '')
      this.addWatchFile(worker)
      if (isServed) return `export default ${JSON.stringify(SERVED)}`
      const source = await provingThread(worker)
      // The name follows from the content, so a changed thread or library gets a new address and a
      // cached old one is not used for it.
      const fileName = `assets/prover-${createHash('sha256').update(source).digest('hex').slice(0, 8)}.js`
      this.emitFile({ type: 'asset', fileName, source })
      return `export default ${JSON.stringify(`/${fileName}`)}`
    },
  }
}

export async function provingThread(worker: string): Promise<string> {
  // The library stays outside this build: the thread's program expects it as a global called o1js,
  // which the last line of this function puts before it.
  const [built] = (await build({
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    build: {
      write: false, target: 'es2022', lib: { entry: worker, name: 'prover', formats: ['iife'], fileName: () => 'prover.js' },
      rolldownOptions: { external: ['o1js'], output: { globals: { o1js: 'o1js' } } },
    },
  })) as Rolldown.RolldownOutput[]
  const library = editLibrary(readFileSync(LIBRARY, 'utf8'))
  const [exported = '', names = ''] = /\bexport\{([^}]+)\};/.exec(library) ?? []
  if (!names) throw new Error('the library that proves payments no longer exports as this build expects')
  // Turns an export list into the inside of an object: "a as Field,b" becomes "Field:a,b".
  const inside = names.split(',').map((pair) => pair.split(' as ').reverse().join(':')).join(',')
  // The replacement is a function because names may contain a dollar sign, which has a meaning of
  // its own in a replacement string.
  return `${library.replace(exported, () => `const o1js={${inside}};`)}\n${(built!.output[0] as Rolldown.OutputChunk).code}`
}
