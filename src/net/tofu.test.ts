// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { tofuBanner } from './index.view.ts'
import { effectiveServerKey } from './servers.ts'
import { plugWorld } from './world.ts'

test('a changed relay key is shown once, with both fingerprints, and its text never becomes markup', () => {
  device.plug(memoryStore())
  const build = (key: string) => plugWorld({ config: (name) => (name === 'ZELNA_SERVER_KEY' ? key : '') })
  build('0123456789abcdef'.repeat(4))
  effectiveServerKey()
  tofuBanner()
  expect(document.getElementById('tofuWarn')).toBeNull()

  build('<img src=x>')
  effectiveServerKey()
  tofuBanner()
  tofuBanner()
  const [banner, ...more] = document.querySelectorAll('#tofuWarn')
  expect(more).toEqual([])
  expect([banner!.textContent!.includes('0123 4567 89ab cdef'), banner!.querySelector('b') !== null, banner!.querySelector('img')])
    .toEqual([true, true, null])
  document.getElementById('tofuDismiss')!.click()
  expect([document.getElementById('tofuWarn'), device.get('zelna_tofu_key')]).toEqual([null, '0123456789abcdef'.repeat(4)])
})
