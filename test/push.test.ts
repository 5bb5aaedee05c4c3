// @module-tag long
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, inject, test } from 'vitest'
import { startRelay } from '../relay/index.ts'
import { writePage } from '../scripts/deploy.ts'
import { flagsFor } from '../scripts/flags.ts'
import { canHide, hide } from './hiding.ts'
import { openNotifier } from './notifier.ts'
import { acquaint, add, addressOf, drag, PATIENCE_MS, write } from './steps.ts'
import { still } from './stored.ts'
import { openWorld, PHONE } from './world.ts'

test('a first contact rings at a client that is closed: one notice, without a name', async () => {
  const notifier = await openNotifier()
  const data = mkdtempSync(join(tmpdir(), 'zelna-push-'))
  const relay = await startRelay({ data, name: 'r1.localhost', wake: notifier.wake })
  const { line } = relay
  const world = await openWorld([{ line, stop: () => relay.stop(), restart: async () => {} }])
  try {
    const { startFiles, releaseKey } = inject('built')
    const push = { ZELNA_PUSH_URL: `${notifier.url}/`, ZELNA_PUSH_VAPID: 'BJ' }
    writePage(world.folder, startFiles, { ...flagsFor([line], {}), ...push }, { releaseKey })
    await world.site.restart()
    // No browser here reaches its push service: this is what it would have answered.
    const anna = await world.person('anna', {
      stored: { zelna_notify: '1' },
      before: [`
        Object.defineProperty(Notification, 'permission', { get: () => 'granted' })
        PushManager.prototype.subscribe = async () => ({ toJSON: () => ({ endpoint: 'https://push.example/anna', keys: { p256dh: 'p', auth: 'a' } }) })
      `],
    })
    await anna.page.context().grantPermissions(['notifications'], { origin: world.url })
    const address = await addressOf(anna.page)
    await expect.poll(() => notifier.subscriptions.map(({ endpoint, auth }) => endpoint + auth), { timeout: PATIENCE_MS }).toContain('https://push.example/annaa')

    await still(anna.page, world.url)
    const boris = await world.person('boris')
    await boris.page.locator('#mProfile [data-close]').first().click()
    await add(boris.page, address)
    await write(boris.page, 'Hello')
    await expect.poll(() => notifier.rung, { timeout: PATIENCE_MS }).toEqual(['https://push.example/anna'])

    const session = await anna.page.context().newCDPSession(anna.page)
    const registration = new Promise<string>((found) => {
      session.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => registrations[0] && found(registrations[0].registrationId))
    })
    await session.send('ServiceWorker.enable')
    // A browser that is asked for its notices while it raises one forgets it, so its journal is read.
    const raised: string[] = []
    session.on('BackgroundService.backgroundServiceEventReceived', ({ backgroundServiceEvent: { eventName, instanceId, eventMetadata } }) => {
      const said = Object.fromEntries(eventMetadata.map(({ key, value }) => [key, value]))
      raised.push(`${eventName} as ${instanceId}: ${said.Title}, ${said.Body}`)
    })
    await session.send('BackgroundService.setRecording', { shouldRecord: true, service: 'notifications' })
    await session.send('BackgroundService.startObserving', { service: 'notifications' })
    const ring = { origin: world.url, registrationId: await registration, data: '' }
    await session.send('ServiceWorker.deliverPushMessage', ring)
    await session.send('ServiceWorker.deliverPushMessage', ring)
    // Under one name the second takes the place of the first.
    const notice = 'Notification displayed as zelna: Zelna, Новое сообщение'
    await expect.poll(() => raised, { timeout: PATIENCE_MS }).toEqual([notice, notice])

    // Somebody who looks over a shoulder is to see a diary, also on the locked screen.
    await anna.page.evaluate(() => localStorage.setItem('disp', JSON.stringify({ v: 1, app: 'bp', h: 'a', s: 'b' })))
    await anna.open()
    await expect.poll(() => anna.page.evaluate(async () => (await caches.match('/zelna-notice'))?.text())).toBe('')
    await session.send('ServiceWorker.deliverPushMessage', ring)
    await expect.poll(() => raised.at(-1), { timeout: PATIENCE_MS }).toBe('Notification displayed as zelna: Дневник давления, ')
  } finally {
    await world.end()
    notifier.end()
    rmSync(data, { recursive: true, force: true })
  }
})

test('a client that nobody looks at raises one notice for a text, whose click opens the chat, and none for a muted one', async () => {
  const world = await openWorld(1)
  const anna = (await world.person('anna')).page
  const boris = (await world.person('boris', {
    size: PHONE,
    stored: { zelna_notify: '1' },
    // No notice can be seen or pressed in a browser without a window.
    before: [canHide, `
      globalThis.shown = []
      globalThis.Notification = class {
        static permission = 'granted'
        constructor(title, { body }) { this.text = title + ': ' + body; shown.push(this) }
        close() {}
      }
    `],
  })).page
  const notices = () => boris.evaluate('shown.map(({ text }) => text)')
  await acquaint(anna, boris)
  await boris.click('#chBack')
  await hide(boris, true)
  await write(anna, 'One')
  await expect.poll(notices, { timeout: PATIENCE_MS }).toEqual(['Zelna: Новое сообщение'])
  await boris.evaluate('shown[0].onclick()')
  await hide(boris, false)
  await boris.locator('#log .msg', { hasText: 'One' }).waitFor()

  await boris.click('#chBack')
  await drag(boris, boris.locator('#contacts .contact', { hasText: 'One' }), -100)
  await boris.click('.rowacts [aria-label="Выключить звук"]')
  await hide(boris, true)
  await write(anna, 'Two')
  await boris.locator('#contacts .contact .badge', { hasText: '1' }).waitFor({ timeout: PATIENCE_MS })
  expect(await notices()).toHaveLength(1)
  await world.end()
})
