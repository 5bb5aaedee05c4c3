/** The notice of a client that is closed. It names nobody: whoever rings knows only that something lies in a queue. */
import { MESSAGE_TAG, MONEY_TAG, NOTICE_WORDS, SHELL_CACHE } from './names.ts'
import { scope } from './scope.ts'

/** As the page left it, under the name of a disguise too. */
async function keptNotice(): Promise<{ name: string; icon: string; home: string; body: string }> {
  const kept = await caches.open(SHELL_CACHE).then((shell) => shell.match(NOTICE_WORDS)).catch(() => undefined)
  const { name = 'Zelna', icon = '/icon-192.png', home = '/' } = Object.fromEntries(kept?.headers ?? [])
  return { name: decodeURIComponent(name), icon, home, body: (await kept?.text()) ?? 'Новое сообщение' }
}

export async function showNotice(): Promise<void> {
  const { name, icon, body } = await keptNotice()
  // One tag: a second ring takes the place of the first.
  await scope.registration.showNotification(name, { body, tag: MESSAGE_TAG, icon })
}

/** The page knows what its notice was about. Without a page there is only the client to open, or what hides it. */
export async function openFromNotice(notice: Notification): Promise<void> {
  notice.close()
  const pages = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const page = pages.find(({ visibilityState }) => visibilityState === 'visible') ?? pages[0]
  if (!page) return void (await scope.clients.openWindow((await keptNotice()).home))
  // One of money leads to no chat.
  if (notice.tag !== MONEY_TAG) page.postMessage({ t: 'notice-click' })
  await page.focus()
}
