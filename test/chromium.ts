/** A real browser on a profile of its own: it can be closed, opened again, and killed as by a power cut. */
import { spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { chromium, type BrowserContext } from 'playwright-core'

/** The one in CHROMIUM, or the first on PATH. */
export function findChromium(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
  return [process.env.CHROMIUM, ...names.flatMap((name) => folders.map((folder) => join(folder, name)))].find((path) => {
    try {
      accessSync(path!, constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

export interface Browser {
  context: BrowserContext
  /** Settles when it has ended, whoever ended it. */
  gone: Promise<void>
  /** Every process at once: nothing gets the time to write. */
  kill(): Promise<void>
  /** Politely, as by its window. */
  close(): Promise<void>
}

let running: Set<() => void> | undefined

/** Who is stopped half-way leaves no browser behind. */
function atExit(kill: () => void): void {
  if (!running) {
    running = new Set()
    process.once('exit', () => running!.forEach((one) => one()))
    // Neither a signal nor the end of the process that waits for this one calls that by itself.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) if (!process.listenerCount(signal)) process.once(signal, () => process.exit(1))
    process.once('disconnect', () => process.exit(1))
  }
  running.add(kill)
}

/** The suggestions under the browser's own address bar are two pages, which nobody here looks at: half of a start's work. */
const UNSEEN = '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup'

/** The browser keeps to itself that a program drives it: the page is the one that people get. */
export const ORDINARY = ['--disable-blink-features=AutomationControlled']

/** `seen`: with a window, for a person. */
export async function openChromium(profile: string, flags: readonly string[] = [], seen = false): Promise<Browser> {
  const path = findChromium()
  if (!path) throw new Error('no Chromium: set CHROMIUM to its path')
  // As root Chromium starts only without its sandbox.
  const unboxed = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const program = spawn(path, [
    ...(seen ? [] : ['--headless=new', '--disable-gpu', '--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream']),
    '--no-first-run', UNSEEN, '--disable-dev-shm-usage', '--disable-background-networking', '--autoplay-policy=no-user-gesture-required',
    '--remote-debugging-port=0', `--user-data-dir=${profile}`, ...unboxed, ...flags, 'about:blank',
  ], { detached: true, stdio: ['ignore', 'ignore', 'pipe'] })
  const gone = new Promise<void>((resolve) => program.once('exit', () => resolve()))
  const killAll = () => {
    try {
      process.kill(-program.pid!, 'SIGKILL')
    } catch {
      // Already gone.
    }
  }
  atExit(killAll)
  const address = await new Promise<string>((resolve, reject) => {
    let said = ''
    program.stderr!.on('data', (text) => {
      said += text
      const found = /DevTools listening on (ws:\S+)/.exec(said)
      if (found) resolve(found[1]!)
    })
    void gone.then(() => reject(new Error(`the browser did not start: ${said.slice(-500)}`)))
  })
  const link = await chromium.connectOverCDP(address)
  const kill = async () => {
    killAll()
    running?.delete(killAll)
    await gone
    await link.close().catch(() => {})
  }
  return {
    context: link.contexts()[0]!,
    gone,
    kill,
    async close() {
      // The order to close the browser leaves its pages no last word; a person's click on the window does.
      await Promise.all(link.contexts()[0]!.pages().map((page) => page.close()))
      await link.newBrowserCDPSession().then((session) => session.send('Browser.close')).catch(() => {})
      await Promise.race([gone, new Promise((resolve) => setTimeout(resolve, 5000))])
      await kill()
    },
  }
}
