import { defineConfig, type Plugin } from 'vite'
import { assemblePage } from './scripts/page.ts'

const client = { folder: 'page/', styles: ['/page/style.css'], module: '/src/app/main.ts' }
/** Every piece of the interface on one page; never deployed. */
const gallery = {
  folder: 'test/gallery/',
  styles: ['/page/style.css', '/test/gallery/gallery.css'],
  module: '/test/gallery/gallery.ts',
}

/** The page while it is worked on: assembled anew for every request, reloaded when a fragment or a text changes. */
function page(): Plugin {
  return {
    name: 'zelna-page',
    configureServer(server) {
      const parts = /\/(page\/.*\.html|test\/gallery\/.*\.html)$/
      server.watcher.on('all', (_event, file) => {
        if (parts.test(file)) server.ws.send({ type: 'full-reload' })
      })
      server.middlewares.use(async (request, response, next) => {
        const path = request.url?.split('?')[0]
        const shown = path === '/gallery' ? gallery : path === '/' || path === '/add' ? client : undefined
        if (!shown) return next()
        try {
          const { html, problems } = assemblePage(shown.folder)
          for (const problem of problems) server.config.logger.warn(problem)
          const filled = html
            .replace('%head%', shown.styles.map((href) => `<link rel="stylesheet" href="${href}">`).join(''))
            .replace('%scripts%', `<script type="module" src="${shown.module}"></script>`)
          response.setHeader('Content-Type', 'text/html')
          response.end(await server.transformIndexHtml('/', filled))
        } catch (error) {
          next(error)
        }
      })
    },
  }
}

export default defineConfig({
  appType: 'custom',
  plugins: [page()],
  build: { target: 'es2022', assetsInlineLimit: 0 },
  worker: { format: 'es' },
})
