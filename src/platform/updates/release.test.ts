/*
 * Runs the release check and the checkpoint reader against the real core, with a key pair made for
 * this run. `publish` signs a manifest and fills `site`, which the stubbed `fetch` serves; tests
 * then damage single entries of it. The device's memory of the newest release is removed before
 * each test, because it decides whether a loss is reported or kept quiet.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'

const { privateKey, publicKey } = generateKeyPairSync('ed25519')
const PAGE = '<!doctype html>'
const digest = (text: string) => `sha384-${createHash('sha384').update(text).digest('base64')}`
const assets = { '/index.html': digest(PAGE), '/assets/main.js': digest('main') }
const loaded = new Map([['/assets/main.js', digest('main')]])

/** What the server gives. */
let site: Record<string, string | undefined>
/**
 * Signs exactly the text that is served, so any later change to `/release.json` breaks the
 * signature. Fields passed in come last and win over the defaults.
 */
function publish(manifest: object): void {
  const text = JSON.stringify({ v: 1, product: '0.2.127', assets, ...manifest })
  site = { '/': PAGE, '/release.json': text, '/release.sig': sign(null, Buffer.from(text), privateKey).toString('base64') }
}

let device: typeof import('../../base/device.ts')['device']
let release: typeof import('./release.ts')
let checkpoint: typeof import('./checkpoint.ts')
beforeAll(async () => {
  // A build for a publisher: the key is read when the core is loaded.
  vi.resetModules()
  // The last 32 bytes of an Ed25519 key in SPKI form are the raw key. This has to precede the
  // import of the core, and the modules below are imported afterwards so that they share that
  // core.
  vi.stubGlobal('__PUBLISHER_KEYS__', { release: publicKey.export({ type: 'spki', format: 'der' }).subarray(-32).toString('hex') })
  await (await import('../../core/index.ts')).coreInit()
  ;({ device } = await import('../../base/device.ts'))
  release = await import('./release.ts')
  checkpoint = await import('./checkpoint.ts')
})
beforeEach(() => {
  vi.stubGlobal('location', { protocol: 'https:' })
  // An empty string is served with status 200 and an empty body; only an absent entry is a 404.
  // That keeps `empty` apart from `missing`.
  vi.stubGlobal('fetch', async (path: string) => new Response(site[path] ?? null, { status: site[path] === undefined ? 404 : 200 }))
  device.remove('zelna_rel_seen')
  publish({ seq: 5 })
})
afterEach(() => void vi.unstubAllGlobals())

test('a page whose files are those that were signed has nothing to say, and remembers the release', async () => {
  expect(await release.checkRelease(loaded)).toEqual({ kind: 'quiet' })
  expect(release.relSeenSeq()).toBe(5)
})

test('a file that was not signed is named, the page itself too', async () => {
  expect(await release.checkRelease(new Map([['/assets/main.js', digest('other')]]))).toEqual({ kind: 'mismatch', paths: ['/assets/main.js'] })
  // One more space changes the digest of the page. It is not in `loaded`, so only the separate
  // fetch of `/` can notice.
  site['/'] = `${PAGE} `
  expect(await release.checkRelease(loaded)).toEqual({ kind: 'mismatch', paths: ['/index.html'] })
})

test.each<[string, () => void]>([
  ['missing', () => { delete site['/release.sig'] }],
  ['empty', () => { site['/release.json'] = '' }],
  ['bad-sig', () => { site['/release.json'] += ' ' }],
  ['rollback', () => publish({ seq: 4 })],
])('a signed release that is %s alarms only who has seen one', async (why, harm) => {
  // A device that remembers no release stays quiet on the first three losses. A rollback is left
  // out here, as there is no earlier release to fall behind.
  if (why !== 'rollback') {
    harm()
    expect(await release.checkRelease(loaded)).toEqual({ kind: 'quiet' })
    publish({ seq: 5 })
  }
  await release.checkRelease(loaded)
  harm()
  expect(await release.checkRelease(loaded)).toEqual({ kind: 'lost', why })
})

const ckpt = { point: 'ab'.repeat(84), header: '01'.repeat(1024), table: 'ff'.repeat(170) }

test('the checkpoint of the name registry comes with a signed release that is not behind', async () => {
  publish({ seq: 5, ckpt })
  const found = await checkpoint.nsReleaseCkpt()
  expect([found?.ckpt.length, found?.header.length, found?.table.length, found?.ckpt[0]]).toEqual([84, 1024, 170, 0xab])
  // The signature still holds, but 5 is below the remembered 6, so the checkpoint is refused.
  device.set('zelna_rel_seen', '6')
  expect(await checkpoint.nsReleaseCkpt()).toBeNull()
})

// Each case breaks one rule: hex must be lower case, the header 1024 bytes long, the table a
// multiple of 85 bytes (86 is not), and no more than 1024 rows.
test.each([
  ['in capitals', { point: 'AB'.repeat(84) }], ['with a short header', { header: '01'.repeat(1023) }],
  ['with torn rows', { table: 'ff'.repeat(86) }], ['with too many rows', { table: 'ff'.repeat(85 * 1025) }],
])('a checkpoint %s is none', async (_case, wrong) => {
  publish({ seq: 5, ckpt: { ...ckpt, ...wrong } })
  expect(await checkpoint.nsReleaseCkpt()).toBeNull()
})
