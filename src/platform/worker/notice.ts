/** The notice of a client that is closed. It names nobody: whoever rings knows only that something lies in a queue. */
import { NOTICE_WORDS, SHELL_CACHE } from './names.ts'
import { scope } from './scope.ts'

export async function showNotice(): Promise<void> {
  const words = await caches.open(SHELL_CACHE).then((shell) => shell.match(NOTICE_WORDS)).then((kept) => kept?.text()).catch(() => undefined)
  // One tag: a second ring takes the place of the first.
  await scope.registration.showNotification('Zelna', { body: words ?? 'Новое сообщение', tag: 'zelna', icon: '/icon-192.png' })
}

/** The page knows what its notice was about. Without a page there is only the client to open. */
export async function openFromNotice(notice: Notification): Promise<void> {
  notice.close()
  const pages = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const page = pages.find(({ visibilityState }) => visibilityState === 'visible') ?? pages[0]
  if (!page) return void (await scope.clients.openWindow('/'))
  page.postMessage({ t: 'notice-click' })
  await page.focus()
}
