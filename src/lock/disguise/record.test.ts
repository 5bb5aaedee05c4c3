import { expect, test, vi } from 'vitest'
import { device, memoryStore } from '../../base/device.ts'
import { clearMaskCfg, mediaFace, setMaskCfg } from './record.ts'

vi.stubGlobal('navigator', { language: 'ru' })

test('a locked phone shows the name of the disguise alone, until it is taken off', async () => {
  device.plug(memoryStore())
  const shown = () => Object.values(mediaFace('Голосовое сообщение')).flat().map((part) => (typeof part === 'string' ? part : part.src))
  await setMaskCfg('bp', '1234')
  expect(shown()).toEqual(['Дневник давления', 'Дневник давления', '/d/bp/icon-192.png'])
  clearMaskCfg()
  expect(shown()).toEqual(['Голосовое сообщение', 'Zelna', '/icon-192.png'])
})
