/** The engine of iPhones, as Debian has it: driven by its own driver, on a screen that nobody sees. */
import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PATIENCE_MS } from './steps.ts'

/** Debian's packages. */
export const WEBKIT = 'webkit2gtk-driver xvfb'
const DRIVER = '/usr/bin/WebKitWebDriver'
const SCREEN = '/usr/bin/Xvfb'

/** Where Debian's small browser lies depends on the machine. */
function findBrowser(): string | undefined {
  const places = existsSync('/usr/lib') ? readdirSync('/usr/lib').filter((name) => name.endsWith('-linux-gnu')) : []
  return places.flatMap((place) => ['4.1', '6.0', '4.0'].map((version) => version === '6.0'
    ? `/usr/lib/${place}/webkitgtk-6.0/MiniBrowser` : `/usr/lib/${place}/webkit2gtk-${version}/MiniBrowser`)).find((path) => existsSync(path))
}
export const hasWebKit = (): boolean => existsSync(DRIVER) && existsSync(SCREEN) && !!findBrowser()

export interface WebKitPage {
  goto(url: string): Promise<void>
  /** In the page, with what can be written as JSON. */
  run<T, A extends readonly unknown[]>(deed: (...args: A) => T, ...args: A): Promise<Awaited<T>>
  /** Until something of this kind can be seen, with these words in it. */
  see(selector: string, words?: string): Promise<void>
  gone(selector: string): Promise<void>
  click(selector: string): Promise<void>
  type(text: string): Promise<void>
  end(): Promise<void>
}

const freePort = (): Promise<number> => new Promise((found) => {
  const server = createServer().listen(0, '127.0.0.1', () => {
    const { port } = server.address() as AddressInfo
    server.close(() => found(port))
  })
})

export async function openWebKit(): Promise<WebKitPage> {
  const home = mkdtempSync(join(tmpdir(), 'zelna-webkit-'))
  const started: ChildProcess[] = []
  /** With all that each has started: what still runs would still write. */
  const killAll = (): void => {
    for (const { pid } of started.splice(0).reverse()) {
      try {
        process.kill(-pid!, 'SIGKILL')
      } catch {
        // Already gone.
      }
    }
  }
  process.once('exit', killAll)
  const screen = spawn(SCREEN, ['-displayfd', '3', '-screen', '0', '1280x900x24', '-nolisten', 'tcp'], { detached: true, stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  started.push(screen)
  const display = await new Promise<string>((told) => (screen.stdio[3] as NodeJS.ReadableStream).once('data', (text) => told(`:${String(text).trim()}`)))
  const port = await freePort()
  started.push(spawn(DRIVER, [`--port=${port}`], {
    detached: true,
    stdio: 'ignore',
    env: {
      ...process.env, DISPLAY: display, GDK_BACKEND: 'x11', HOME: home, XDG_RUNTIME_DIR: home, XDG_DATA_HOME: home, XDG_CACHE_HOME: home,
      LIBGL_ALWAYS_SOFTWARE: '1', WEBKIT_DISABLE_SANDBOX_THIS_IS_DANGEROUS: '1', NO_AT_BRIDGE: '1',
    },
  }))

  const ask = async (method: string, path: string, body?: unknown): Promise<unknown> => {
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, { method, ...(body !== undefined && { body: JSON.stringify(body) }) })
    const { value } = (await answer.json()) as { value: unknown }
    if (!answer.ok) throw new Error(`WebKit: ${JSON.stringify(value).slice(0, 500)}`)
    return value
  }
  const until = async (what: string, look: () => Promise<boolean>): Promise<void> => {
    for (const end = Date.now() + PATIENCE_MS; Date.now() < end;) {
      if (await look().catch(() => false)) return
      await new Promise((next) => setTimeout(next, 200))
    }
    throw new Error(`WebKit: waited for ${what}`)
  }
  let session = ''
  await until('its driver', async () => {
    const options = { binary: findBrowser(), args: ['--automation'] }
    const { sessionId } = (await ask('POST', '/session', { capabilities: { alwaysMatch: { 'webkitgtk:browserOptions': options } } })) as { sessionId: string }
    session = `/session/${sessionId}`
    return true
  })
  await ask('POST', `${session}/timeouts`, { script: PATIENCE_MS, pageLoad: PATIENCE_MS })

  const page: WebKitPage = {
    goto: async (url) => void (await ask('POST', `${session}/url`, { url })),
    run: async (deed, ...args) => {
      const script = `const done = arguments[arguments.length - 1]; Promise.resolve((${deed})(...[...arguments].slice(0, -1))).then((value) => done({ value }), (error) => done({ error: String(error) }))`
      const { value, error } = (await ask('POST', `${session}/execute/async`, { script, args })) as { value: never; error?: string }
      if (error) throw new Error(`WebKit: ${error}`)
      return value
    },
    see: (selector, words = '') => until(`${selector} ${words}`, () => page.run((one, text) =>
      [...document.querySelectorAll(one)].some((node) => node.getClientRects().length > 0 && node.textContent.includes(text)), selector, words)),
    gone: (selector) => until(`the end of ${selector}`, () => page.run((one) =>
      ![...document.querySelectorAll(one)].some((node) => node.getClientRects().length > 0), selector)),
    async click(selector) {
      await page.see(selector)
      const element = (await ask('POST', `${session}/element`, { using: 'css selector', value: selector })) as Record<string, string>
      await ask('POST', `${session}/element/${Object.values(element)[0]}/click`, {})
    },
    async type(text) {
      const actions = [...text].flatMap((value) => [{ type: 'keyDown', value }, { type: 'keyUp', value }])
      await ask('POST', `${session}/actions`, { actions: [{ type: 'key', id: 'keys', actions }] })
    },
    async end() {
      await ask('DELETE', session).catch(() => {})
      killAll()
      rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
    },
  }
  return page
}
