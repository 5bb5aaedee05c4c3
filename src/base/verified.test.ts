import { createHash } from 'node:crypto'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'

const files: Record<string, string> = { '/a.js': 'export const a = 1', '/dep.js': 'export {}', '/changed.js': 'evil()', '/new.js': 'new' }
const digest = (text: string) => `sha384-${createHash('sha384').update(text).digest('base64')}`
let server: Server
let origin = ''
let requests: string[] = []

beforeAll(async () => {
  server = createServer((request, response) => {
    requests.push(request.url!)
    const text = files[request.url!]
    response.writeHead(text === undefined ? 404 : 200).end(text)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => void server.close())
beforeEach(() => {
  vi.resetModules()
  requests = []
})

let core: string | undefined
async function loader(table: string | undefined) {
  vi.stubGlobal('location', { href: `${origin}/add#x` })
  const verified = await import('./verified.ts')
  const addScript = vi.fn(async () => true)
  const preloaded = () => core
  verified.plugPageFiles({ importMap: () => table, addScript, preloaded })
  return { ...verified, addScript }
}
const listed = () => JSON.stringify({
  integrity: { './a.js': digest(files['/a.js']!), '/dep.js': `sha256-AAAA ${digest(files['/dep.js']!)}`, '/changed.js': digest('good()') },
})

test('a deployed page loads what its table covers, and nothing else', async () => {
  const { sriEnforced, sriImport, sriScript, sriText, addScript } = await loader(listed())
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const load = vi.fn(async () => 'module')
  const url = (path: string) => origin + path
  expect(sriEnforced()).toBe(true)
  expect(await sriImport(load, [url('/a.js'), url('/dep.js')])).toBe('module')
  for (const wrong of ['/changed.js', '/new.js']) {
    await expect(sriImport(load, [url('/a.js'), url(wrong)])).rejects.toThrow(`SRI: integrity check failed for ${url('/a.js')}`)
  }
  await expect(sriImport(load)).rejects.toThrow('SRI: integrity check failed')
  expect(load).toHaveBeenCalledOnce()

  expect(await sriText(url('/a.js'))).toBe(files['/a.js'])
  await expect(sriText(url('/changed.js'))).rejects.toThrow()
  await expect(sriText(url('/new.js'))).rejects.toThrow(`SRI: no integrity for ${url('/new.js')}`)
  expect([await sriScript(url('/new.js')), addScript.mock.calls]).toEqual([false, []])
  expect([await sriScript('/a.js'), addScript.mock.calls]).toEqual([true, [['/a.js', digest(files['/a.js']!)]]])
})

test('a worker is verified once for everybody, and a failure is not remembered', async () => {
  const { sriWorkerUrl } = await loader(listed())
  const [one, two] = await Promise.all([sriWorkerUrl(`${origin}/a.js`), sriWorkerUrl(`${origin}/a.js`)])
  expect(one).toMatch(/^blob:/)
  expect([two, requests]).toEqual([one, ['/a.js']])
  requests = []
  await expect(sriWorkerUrl(`${origin}/changed.js`)).rejects.toThrow()
  await expect(sriWorkerUrl(`${origin}/changed.js`)).rejects.toThrow()
  expect(requests.filter((path) => path === '/changed.js').length).toBeGreaterThan(1)
})

test('a broken copy that the browser once kept is fetched anew, not given out for a year', async () => {
  const { sriPrefetch, sriText } = await loader(listed())
  const real = fetch
  vi.stubGlobal('fetch', (path: string, how: RequestInit) => (how.cache === 'reload' ? real(path, how) : Promise.reject(new TypeError('of another digest'))))
  expect([await sriPrefetch(`${origin}/a.js`), await sriText(`${origin}/a.js`)]).toEqual([true, files['/a.js']])
  vi.stubGlobal('fetch', real)
})

test('the core starts from verified bytes, whatever type the server gives them, and from nothing else', async () => {
  const image = Buffer.from('0061736d01000000', 'hex').toString('latin1')
  files['/core.wasm'] = image
  core = `${origin}/core.wasm`
  const table = (value: string) => JSON.stringify({ integrity: { '/core.wasm': value } })
  expect(await (await loader(table(digest(image)))).compileCore()).toBeInstanceOf(WebAssembly.Module)
  vi.resetModules()
  await expect((await loader(table(digest('another core')))).compileCore()).rejects.toThrow()
  for (const missing of [undefined, `${origin}/unlisted.wasm`]) {
    core = missing
    await expect((await loader(listed())).compileCore()).rejects.toThrow('SRI: no integrity for the core')
  }
})

test('a page in development loads plainly', async () => {
  for (const table of [undefined, '{}', '{"integrity":{}}']) {
    const { compileCore, sriImport, sriPrefetch, sriWorkerUrl } = await loader(table)
    expect([await sriImport(async () => 1), await sriPrefetch('/x.js'), await sriWorkerUrl('/x.js'), await compileCore(), requests])
      .toEqual([1, true, '/x.js', undefined, []])
  }
})

test('a deployed page that lost its table refuses instead of passing for one in development', async () => {
  vi.stubGlobal('__DEPLOYED__', true)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  for (const table of [undefined, '{}', 'not a table']) {
    const { sriImport, sriWorkerUrl } = await loader(table)
    await expect(sriImport(async () => 1, [`${origin}/a.js`])).rejects.toThrow('SRI')
    await expect(sriWorkerUrl(`${origin}/a.js`)).rejects.toThrow('SRI')
  }
  vi.unstubAllGlobals()
})
