/**
 * The disguise opens without a network too: one that fails then would be no app of the home screen. Only the one that was
 * opened last is kept, and beside it nothing that tells of another.
 */
import { mayReplace } from './gate.ts'
import { SHELL_CACHE } from './names.ts'

const ROOM = '/d/'

export async function answerDisguise(request: Request, lasting: (work: Promise<unknown>) => void): Promise<Response> {
  const kept = async (): Promise<Response | undefined> => (await caches.open(SHELL_CACHE)).match(request, { ignoreSearch: true, ignoreVary: true })
  const { pathname } = new URL(request.url)
  // Named by what is in them.
  if (pathname.startsWith(`${ROOM}files/`)) return (await kept()) ?? trusted(request)
  try {
    const fresh = await trusted(request)
    if (fresh.ok && request.mode === 'navigate') lasting(keep(pathname, fresh.clone()).catch(() => {}))
    return fresh
  } catch (error) {
    const copy = await kept()
    if (copy) return copy
    throw error
  }
}

/** Whoever wears a disguise comes by it alone, so it is as closely looked at as the client's own page. Fails like a network. */
async function trusted(request: Request): Promise<Response> {
  const fresh = await fetch(request)
  if (!fresh.ok) return fresh
  const path = new URL(request.url).pathname.replace(/\/$/, '/index.html')
  const { allowed } = await mayReplace(new Uint8Array(await fresh.clone().arrayBuffer()), path)
  if (!allowed) throw new TypeError('not of a signed release')
  return fresh
}

/** With all its files, or not at all. */
async function keep(pathname: string, page: Response): Promise<void> {
  const shell = await caches.open(SHELL_CACHE)
  const text = await page.clone().text()
  const files = [...text.matchAll(/"(\.\.\/files\/[^"]+)"/g)].map(([, file]) => new URL(file!, page.url).pathname)
  await Promise.all(files.map(async (file) => {
    if (!(await shell.match(file))) await shell.put(file, await trusted(new Request(file)))
  }))
  await shell.put(pathname, page)
  await forgetDisguises([pathname, ...files])
}

/** Whoever takes the disguise off wants no copy of it left. */
export async function forgetDisguises(but: readonly string[] = []): Promise<void> {
  if (!(await caches.has(SHELL_CACHE))) return
  const shell = await caches.open(SHELL_CACHE)
  for (const { url } of await shell.keys()) {
    const { pathname } = new URL(url)
    if (pathname.startsWith(ROOM) && !but.includes(pathname)) await shell.delete(url)
  }
}
