/** The page as it is worked on: from its sources, with hot reload. */
import type { Plugin } from 'vite'
import type { Words } from '../src/base/text.ts'
import { decoyManifest, decoyPage, DECOYS, type DecoyName } from './decoys.ts'
import { configScript, namesFile, type Flags, type KnownNames } from './flags.ts'
import { assemblePage, firstScript } from './page.ts'

const client = { folder: 'page/', styles: ['/page/style.css'], module: '/src/app/main.ts' }
/** Every piece of the interface on one page; never deployed. */
const gallery = {
  folder: 'test/gallery/',
  styles: ['/page/style.css', '/test/gallery/gallery.css'],
  module: '/test/gallery/gallery.ts',
}

const NAMES = '/names.txt'

/** The page assembled anew for every request. It carries no policy and an empty table of digests: nothing is refused. */
export function sourcePage(flags?: Flags, names?: KnownNames): Plugin {
  const config = configScript({ ...flags, ...(names && { ZELNA_NAMES: NAMES }) })
  return {
    name: 'zelna-source-page',
    configureServer(server) {
      server.watcher.on('all', (_event, file) => {
        if (/\/(page\/.*\.(html|js)|test\/gallery\/.*\.html)$/.test(file)) server.ws.send({ type: 'full-reload' })
      })
      server.middlewares.use(async (request, response, next) => {
        const path = request.url?.split('?')[0]
        if (names && path === NAMES) return response.end(namesFile(names))
        const [, language] = /^\/assets\/words-([a-z]+)-\w+\.json$/.exec(path ?? '') ?? []
        if (language) {
          // As the file is now, not as it was when the server started.
          const { languages } = await server.ssrLoadModule('/src/base/languages/index.ts') as { languages: Record<string, Words> }
          response.setHeader('Content-Type', 'application/json')
          return response.end(JSON.stringify(languages[language] ?? {}))
        }
        const [, decoy, manifest] = /^\/d\/(\w+)\/(?:(\w+)\.webmanifest)?$/.exec(path ?? '') ?? []
        if (decoy && Object.hasOwn(DECOYS, decoy)) {
          const app = decoy as DecoyName
          response.setHeader('Content-Type', manifest ? 'application/manifest+json' : 'text/html')
          return response.end(manifest
            ? decoyManifest(app, manifest === 'app' ? 'ru' : manifest)
            : await server.transformIndexHtml(path!, decoyPage(app, { script: `/src/decoys/${app}.ts`, style: '/src/decoys/style.css' })))
        }
        const shown = path === '/gallery' ? gallery : path === '/' || path === '/add' ? client : undefined
        if (!shown) return next()
        try {
          const { html, problems } = assemblePage(shown.folder)
          for (const problem of problems) server.config.logger.warn(problem)
          const head = [
            '<script type="importmap">{"integrity":{}}</script>',
            shown === client ? `<script>${firstScript()}</script>` : '',
            ...shown.styles.map((href) => `<link rel="stylesheet" href="${href}">`),
          ]
          const scripts = [`<script>${config}</script>`, `<script type="module" src="${shown.module}"></script>`]
          const filled = html.replace('%head%', () => head.join('\n  ')).replace('%scripts%', () => scripts.join('\n  '))
          response.setHeader('Content-Type', 'text/html')
          response.end(await server.transformIndexHtml('/', filled))
        } catch (error) {
          next(error)
        }
      })
    },
  }
}
