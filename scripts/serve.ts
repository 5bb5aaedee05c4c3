/** Serves a deployed folder as every server of it should: these headers, and the page also under /add. */
import { readdirSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import { extname, join } from 'node:path'
import { gzipSync } from 'node:zlib'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.ogg': 'audio/ogg',
  '.mp3': 'audio/mpeg',
  '.txt': 'text/plain; charset=utf-8',
}

const PACKED = /\.(html|js|css|json|webmanifest|wasm|svg|txt)$/

/**
 * `folder` is read at every request, so a test can change a byte; only names that exist at the start are answered. `packs`: as servers
 * do for people. On this machine alone that only costs time.
 */
export function servePage(folder: string, port: number, { packs = false } = {}): Promise<Server> {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => statSync(join(folder, name)).isFile())
  const files = new Map(names.map((name) => [`/${name.replaceAll('\\', '/')}`, join(folder, name)]))
  for (const path of ['/', '/add']) files.set(path, join(folder, 'index.html'))
  for (const [path, file] of [...files]) if (path.startsWith('/d/') && path.endsWith('/index.html')) files.set(path.slice(0, -10), file)

  const server = createServer(async (request, response) => {
    response.setHeader('X-Content-Type-Options', 'nosniff')
    response.setHeader('Content-Security-Policy', "frame-ancestors 'none'")
    response.setHeader('Referrer-Policy', 'no-referrer')
    const path = request.url!.replace(/\?.*$/, '')
    const file = files.get(path)
    if (!file || !/^(GET|HEAD)$/.test(request.method!)) {
      response.writeHead(file ? 405 : 404, { 'Content-Type': 'text/plain' }).end(file ? 'GET only' : 'not here')
      return
    }
    try {
      const plain = await readFile(file)
      const packed = packs && PACKED.test(file) && /\bgzip\b/.test(request.headers['accept-encoding'] ?? '')
      const body = packed ? gzipSync(plain) : plain
      response.writeHead(200, {
        ...(packed && { 'Content-Encoding': 'gzip' }),
        'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream',
        'Content-Length': body.length,
        // A name under /assets carries the digest of its bytes; the page names them and is asked for anew each time.
        'Cache-Control': path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
      }).end(request.method === 'HEAD' ? undefined : body)
    } catch {
      response.writeHead(500).end()
    }
  })
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, 'localhost', () => resolve(server))
  })
}
