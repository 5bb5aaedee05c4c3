/** Opens the page inside a shell, in a window for a person. */
import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { openChromium } from '../test/chromium.ts'
import { androidShell } from './android/index.ts'
import { bridge, type ShellProcess } from './bridge.ts'

interface Kind {
  start(home: string): ShellProcess
  size: string
}
export const SHELLS: Record<string, Kind> = {
  android: { start: androidShell, size: '412,915' },
}

/** Settles when the window was closed. What the shell and its page keep lies in `home`. */
export async function openShell(name: string, url: string, home: string): Promise<void> {
  const { start, size } = SHELLS[name]!
  const profile = resolve(home, 'profile')
  mkdirSync(profile, { recursive: true })
  const { context, gone } = await openChromium(profile, [`--window-size=${size}`], true)
  await bridge(context, new URL(url).origin, start(join(home, 'shell')))
  const page = context.pages()[0] ?? (await context.newPage())
  await page.goto(url)
  await gone
}
