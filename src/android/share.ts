/** The phone's own way to hand text to another app. It covers the page, which the phone would take for leaving. */
import { shell, shellOffers } from '../base/shell.ts'
import { lockHold } from './lock.ts'

export function lendShare(): void {
  const own = (navigator.share as Navigator['share'] | undefined)?.bind(navigator)
  if (!own && !shellOffers('ZelnaShare.text')) return
  const lend = (name: 'share' | 'canShare', value: unknown): unknown => Object.defineProperty(navigator, name, { configurable: true, value })
  lend('share', async (content: ShareData) => {
    lockHold()
    if (own) return own(content)
    const { title = 'Zelna', text, url } = content
    await shell()!.call('ZelnaShare.text', { title, text: [text, url].filter(Boolean).join('\n') })
  })
  if (!own) lend('canShare', ({ files, text, url }: ShareData) => !files && !!(text || url))
}
