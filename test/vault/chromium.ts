/** A real browser on a profile of its own, that can be killed like by a power button and opened again. */
import { spawn, type ChildProcess } from 'node:child_process'
import { chromium, type Browser, type BrowserContext } from 'playwright-core'

const BINARIES = [process.env.CHROMIUM, '/usr/bin/chromium', '/usr/bin/google-chrome'].filter((path) => path !== undefined)

export interface Killable {
  context: BrowserContext
  /** Every process of the browser at once: nothing gets the time to write. */
  kill(): Promise<void>
}

export async function openChromium(profile: string): Promise<Killable> {
  const browser: ChildProcess = spawn(BINARIES[0]!, [
    '--headless=new', '--no-sandbox', '--no-first-run', '--disable-gpu', '--remote-debugging-port=0', `--user-data-dir=${profile}`,
    'about:blank',
  ], { detached: true, stdio: ['ignore', 'ignore', 'pipe'] })
  const gone = new Promise<void>((resolve) => browser.once('exit', () => resolve()))
  const address = await new Promise<string>((resolve, reject) => {
    let said = ''
    browser.stderr!.on('data', (text) => {
      said += text
      const found = /DevTools listening on (ws:\S+)/.exec(said)
      if (found) resolve(found[1]!)
    })
    void gone.then(() => reject(new Error('the browser did not start: ' + said.slice(-500))))
  })
  const link: Browser = await chromium.connectOverCDP(address)
  return {
    context: link.contexts()[0]!,
    async kill() {
      process.kill(-browser.pid!, 'SIGKILL')
      await gone
      await link.close().catch(() => {})
    },
  }
}
