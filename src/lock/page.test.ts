// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { device, memoryStore, tabStore } from '../base/device.ts'
import { cameDisguised } from '../decoys/code.ts'
import { clearMaskCfg, setMaskCfg } from './disguise/record.ts'
import { backToDisguise } from './page.view.ts'

test('the code of a disguise opens one start: a tab that is loaded anew shows the disguise', async () => {
  device.plug(memoryStore())
  tabStore.plug(memoryStore())
  const replace = vi.fn()
  vi.stubGlobal('location', { replace })
  await setMaskCfg('bp', '1234')
  // Who types the client's own address has nothing to hide here.
  expect(backToDisguise()).toBe(false)
  cameDisguised.note()
  expect([backToDisguise(), backToDisguise(), replace.mock.calls]).toEqual([false, true, [['/d/bp/']]])
  clearMaskCfg()
  expect(backToDisguise()).toBe(false)
})
