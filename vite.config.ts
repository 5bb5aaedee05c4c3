import { defineConfig, type Plugin } from 'vite'
import { assemblePage } from './scripts/page.ts'

/** The page while it is worked on: assembled anew for every request, reloaded when a fragment or a text changes. */
function page(): Plugin {
  return {
    name: 'zelna-page',
    configureServer(server) {
      const parts = /\/(page\/.*\.html|src\/base\/texts\/.*|src\/kit\/icons\.ts)$/
      server.watcher.on('all', (_event, file) => {
        if (parts.test(file)) server.ws.send({ type: 'full-reload' })
      })
      server.middlewares.use(async (request, response, next) => {
        const path = request.url?.split('?')[0]
        if (path !== '/' && path !== '/add') return next()
        try {
          const { html, problems } = assemblePage()
          for (const problem of problems) server.config.logger.warn(problem)
          const filled = html
            .replace('%head%', '<link rel="stylesheet" href="/page/style.css">')
            .replace('%scripts%', '<script type="module" src="/src/app/main.ts"></script>')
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
