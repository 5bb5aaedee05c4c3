/** What the page's module does first: the stored look, text size and ground, then the end of the splash. */
import { applyTextScale, fsInit, loadTextScale } from './text-scale.view.ts'
import { applyChatBg, applyTheme, bindThemeAuto, chatBgPref, migrateTheme } from './theme.view.ts'

interface SplashWindow {
  __hideBootSplash?: () => void
}

export function startLooks(): void {
  loadTextScale()
  migrateTheme()
  applyTheme()
  bindThemeAuto()
  applyTextScale('boot')
  fsInit()
  applyChatBg(chatBgPref())
  wireSplash()
  // Text has its own size control; a page zoomed by two fingers would hide the composer.
  for (const event of ['gesturestart', 'gesturechange', 'gestureend']) {
    document.addEventListener(event, (gesture) => gesture.preventDefault(), { passive: false })
  }
}

/** The mark draws itself for 1.4 s; a start that takes longer shows that it is still at work. */
function wireSplash(): void {
  const splash = document.getElementById('bootSplash')
  const still = matchMedia('(prefers-reduced-motion: reduce)').matches
  const swap = setTimeout(() => {
    if (!splash?.isConnected || still) return
    document.getElementById('bootLaunch')?.setAttribute('hidden', '')
    document.getElementById('bootConnect')?.removeAttribute('hidden')
  }, 1400)
  ;(globalThis as unknown as SplashWindow).__hideBootSplash = () => {
    clearTimeout(swap)
    if (!splash) return
    splash.style.opacity = '0'
    splash.style.pointerEvents = 'none'
    setTimeout(() => splash.remove(), 330)
  }
}
