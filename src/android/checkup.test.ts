import { afterEach, expect, test } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { coreInit } from '../core/index.ts'
import { bringUpAll } from '../net/index.ts'
import { offerCheckup } from './checkup.view.ts'

afterEach(() => bringUpAll(''))

test('the checkup of a phone tells which relays the page calls, and never the token that opens the way there', async () => {
  await coreInit()
  device.plug(memoryStore())
  const token = '0badcafe'.repeat(4)
  const line = `ws://127.0.0.1:18200?tok=${token}&key=${'ab'.repeat(32)}`
  device.set('zelna_servers', line)
  await bringUpAll(line)
  const scope: { __zelnaYggProbe?: () => string } = {}
  offerCheckup(scope)
  const told = scope.__zelnaYggProbe!()
  expect(told).not.toContain(token)
  expect(JSON.parse(told)).toMatchObject({
    native: false, nt: null, relays: [{ url: 'ws://127.0.0.1:18200', dialTok: 'Y', id: { r: false } }], loops: [line.replace(token, '…')],
  })
})
