/** The window for small sites. It opens none here: it notes what it was given, and somebody may press in it. */
import type { Methods, Window } from './bridge.ts'

export class SiteWindow {
  readonly opened: { host: string; ticket: string }[] = []
  window: Window | undefined

  #open = (args: { host: string; ticket: string }): void => {
    this.opened.push(args)
    console.log(`[a site opens] ${args.host}`)
  }

  readonly forDesktop: Methods = { site_open: this.#open, site_login: () => ({ v: 1, panel: true }) }
  readonly forAndroid: Methods = { 'ZelnaSite.open': this.#open }

  /** What somebody does in it: a tick, a link, an address. */
  press(news: { act: string; host: string; on?: boolean; target?: string }): Promise<void> | undefined {
    return this.window?.tell('zelna-site', news)
  }
}
