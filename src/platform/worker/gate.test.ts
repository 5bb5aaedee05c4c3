import { createHash, generateKeyPairSync, sign, type KeyObject } from 'node:crypto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

const publisher = generateKeyPairSync('ed25519')
const PAGE = new TextEncoder().encode('<!doctype html>')
let kept: Response | undefined
/** What the server has of a release. */
let site: Record<string, string>

function publish(seq: number, by: KeyObject = publisher.privateKey, page: Uint8Array = PAGE): void {
  const text = JSON.stringify({ seq, assets: { '/index.html': `sha384-${createHash('sha384').update(page).digest('base64')}` } })
  site = { '/release.json': text, '/release.sig': sign(null, Buffer.from(text), by).toString('base64') }
}

let gate: typeof import('./gate.ts')
beforeEach(async () => {
  kept = undefined
  const shell = { match: async () => kept?.clone(), put: async (_path: string, record: Response) => void (kept = record) }
  vi.stubGlobal('caches', { has: async () => !!kept, open: async () => shell })
  vi.stubGlobal('fetch', async (path: string) => new Response(site[path] ?? null, { status: site[path] === undefined ? 404 : 200 }))
  // The key is read when the worker begins.
  vi.stubGlobal('__PUBLISHER_KEYS__', { release: publisher.publicKey.export({ type: 'spki', format: 'der' }).subarray(-32).toString('hex') })
  vi.resetModules()
  gate = await import('./gate.ts')
  publish(7)
  await (await gate.mayReplace(PAGE)).remember()
})
afterEach(() => void vi.unstubAllGlobals())

test.each<[string, boolean, () => void]>([
  ['a later one', true, () => publish(8)],
  ['the same one again', true, () => {}],
  ['an earlier one, put back by somebody who wants its faults', false, () => publish(6)],
  ['one that somebody else signed', false, () => publish(8, generateKeyPairSync('ed25519').privateKey)],
  ['one whose list names another page', false, () => publish(8, publisher.privateKey, new Uint8Array(9))],
  ['one without its signature', false, () => { delete site['/release.sig'] }],
])('a device that has seen a signed release takes %s: %s', async (_case, allowed, happens) => {
  expect(await gate.seenRelease()).toBe(7)
  happens()
  expect((await gate.mayReplace(PAGE)).allowed).toBe(allowed)
})
