/** What stands between the page and the process of its shell: one object in the page, and calls by name. */
import type { BrowserContext, Page } from 'playwright-core'
import type { Shell } from '../src/base/shell.ts'
import type { Overlay } from './network/overlay.ts'

/** A refusal that the page is told, by its code. */
export class Refusal extends Error {
  constructor(readonly code: string, readonly data?: unknown) {
    super(code)
  }
}

export type Methods = Record<string, (args: never, ...headers: never[]) => unknown>

export interface ShellProcess {
  platform: Shell['platform']
  system?: Shell['system']
  methods: Methods
  /** A second way beside the calls, for a network engine: frames as text, in both directions. */
  engine?: { take(frame: string): void; send(frame: string): void }
  /** What it reaches of the overlay network. */
  overlay?: Overlay
  /** What it puts into every page beside its methods. */
  script?: string
  /** How the web view is to be started for the pages of an origin. */
  flags?(origin: string): Promise<string[]>
  /** Called once there is one. */
  plugWindow?(window: Window): void
}
export interface Window {
  /** An event of the page's window. A page that is just reloading hears nothing, as on a device. */
  tell(event: string, detail?: unknown): Promise<void>
  reload(): Promise<void>
  /** Of the window as the system shows it; with an argument it changes first. */
  state(wanted?: WindowState): Promise<WindowState | undefined>
  /** In a tray the page still counts as visible. */
  hidden(on: boolean): Promise<void>
  close(): Promise<void>
}
type WindowState = 'normal' | 'minimized' | 'maximized'

type Answer = { ok: true; r: unknown } | { ok: false; code?: string; data?: unknown }

/** Before the first page opens. Only pages of `origin` are heard. */
export async function bridge(context: BrowserContext, origin: string, shell: ShellProcess): Promise<void> {
  const isOurs = (url: string): boolean => URL.canParse(url) && new URL(url).origin === origin

  await context.exposeBinding('__zelnaShellCall', async ({ frame }, method: string, args: object, headers: object): Promise<Answer> => {
    if (!isOurs(frame.url()) || !Object.hasOwn(shell.methods, method)) return { ok: false }
    try {
      return { ok: true, r: await shell.methods[method]!(args as never, headers as never) }
    } catch (error) {
      // Only codes cross: the words of another error may quote what was handed in.
      return error instanceof Refusal ? { ok: false, code: error.code, data: error.data } : { ok: false, code: 'io' }
    }
  })
  await context.addInitScript(({ platform, system, methods }) => {
    const page = globalThis as unknown as { zelnaShell: Shell; __zelnaShellCall(method: string, args: object, headers: object): Promise<Answer> }
    const send = page.__zelnaShellCall
    page.zelnaShell = {
      platform,
      ...(system && { system }),
      methods,
      async call(method, args = {}, headers = {}) {
        const answer = await send(method, args, headers)
        if (answer.ok) return answer.r
        throw Object.assign(new Error(answer.code ?? 'unknown method'), { code: answer.code, data: answer.data })
      },
    }
  }, { platform: shell.platform, system: shell.system, methods: Object.keys(shell.methods) })

  if (shell.script) await context.addInitScript(shell.script)

  const { engine } = shell
  if (engine) {
    let page: Page | undefined
    await context.exposeBinding('__zelnaShellFrame', ({ frame, page: source }, text: string) => {
      if (!isOurs(frame.url())) return
      page = source
      engine.take(text)
    })
    engine.send = (text) => {
      page?.evaluate((data) => (globalThis as { zelnaNative?: { onmessage?(event: object): void } }).zelnaNative?.onmessage?.({ data }), text)
        .catch(() => {}) // It is just reloading, and greets the engine anew.
    }
    await context.addInitScript(() => {
      const page = globalThis as unknown as { __zelnaNativeMode: string; zelnaNative: object; __zelnaShellFrame(text: string): void }
      const send = page.__zelnaShellFrame
      page.__zelnaNativeMode = 'b64'
      page.zelnaNative = {
        // A method: started by a command, a named function asks for a helper that the page lacks.
        postMessage(text: string) {
          send(text)
        },
        onmessage: null,
      }
    })
  }

  const all = async (work: (page: Page) => Promise<unknown>): Promise<void> => {
    await Promise.all(context.pages().filter((page) => isOurs(page.url())).map((page) => work(page).catch(() => {})))
  }
  shell.plugWindow?.({
    tell: (event, detail) => all((page) => page.evaluate(([name, words]) => void dispatchEvent(new CustomEvent(name as string, { detail: words })), [event, detail])),
    reload: () => all((page) => page.reload()),
    async state(wanted) {
      const page = context.pages().find((one) => isOurs(one.url()))
      if (!page) return undefined
      const session = await context.newCDPSession(page)
      const { windowId } = await session.send('Browser.getWindowForTarget')
      if (wanted) await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: wanted } })
      const { bounds } = await session.send('Browser.getWindowForTarget')
      await session.detach()
      return bounds.windowState as WindowState
    },
    hidden: (on) => all((page) => page.evaluate((is) => void ((globalThis as { __zelnaHidden?: boolean }).__zelnaHidden = is), on)),
    close: () => all((page) => page.close()),
  })
}
