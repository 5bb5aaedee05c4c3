/** Opens the page inside a shell, in a window for a person. */
import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { openChromium } from '../test/chromium.ts'
import { publisherKeys } from '../scripts/flags.ts'
import { androidShell } from './android/index.ts'
import { bridge, type ShellProcess } from './bridge.ts'
import { desktopShell } from './desktop/index.ts'
import { overlayOf, type Overlay } from './network/overlay.ts'

export { overlayOf }

interface Kind {
  start(home: string, site: string): ShellProcess
  size: string
  /** Without the browser's own bars. */
  bare?: boolean
}
export const SHELLS: Record<string, Kind> = {
  android: { start: (home) => androidShell(home, publisherKeys().release), size: '412,915' },
  desktop: { start: (home) => desktopShell(home, { publisher: publisherKeys().release }), size: '1280,800', bare: true },
  linux: { start: (home, site) => desktopShell(home, { system: 'linux', site }), size: '1280,800', bare: true },
}

/** Settles when the window was closed. What the shell and its page keep lies in `home`. */
export async function openShell(name: string, url: string, home: string, overlay: Overlay): Promise<void> {
  const { start, size, bare } = SHELLS[name]!
  const profile = resolve(home, 'profile')
  mkdirSync(profile, { recursive: true })
  const shell = start(join(home, 'shell'), url)
  for (const [place, behind] of overlay) shell.overlay?.set(place, behind)
  const { origin } = new URL(url)
  const flags = [`--window-size=${size}`, ...(bare ? [`--app=${url}/icon-192.png`] : []), ...((await shell.flags?.(origin)) ?? [])]
  const { context, gone } = await openChromium(profile, flags, true)
  await bridge(context, origin, shell)
  const page = context.pages()[0] ?? (await context.newPage())
  await page.goto(url)
  await gone
}
