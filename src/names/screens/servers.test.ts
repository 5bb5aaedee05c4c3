// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { useLanguage } from '../../base/text.ts'
import { pressOnce } from '../../kit/index.view.ts'
import { tellNames } from '../now.ts'
import type { NamesRoom } from '../types.ts'
import { makeKeys, openKeys } from './servers.view.ts'
import { standIn } from './sheet.view.ts'

test('a double click takes the key of one server back, not also of the next one, which then stands there', async () => {
  useLanguage('en')
  pressOnce()
  let lanes = ['aaaa…', 'bbbb…', 'cccc…'].map((key, lane) => ({ lane, key }))
  const tell = (): void => tellNames({
    network: 'ready',
    names: [{ label: 'annabel', zone: 'zelna', state: 'lease', reach: 'ignore', about: '', autoRenew: true, servers: { lanes, standing: 'ok' } }],
  })
  const revoke = vi.fn(async (_ref: string, lane: number) => {
    lanes = lanes.filter((one) => one.lane !== lane)
    tell()
    return { ok: true as const }
  })
  standIn(async () => ({ revoke }) as unknown as NamesRoom)
  tell()
  makeKeys()
  openKeys('annabel.zelna')
  for (const detail of [1, 2]) {
    document.querySelector('#mNameKeys .btn.small')!.dispatchEvent(new MouseEvent('click', { detail, bubbles: true, cancelable: true }))
    await vi.waitFor(() => expect(lanes).toHaveLength(2))
  }
  await new Promise((resolve) => setTimeout(resolve))
  expect(lanes.map(({ key }) => key)).toEqual(['bbbb…', 'cccc…'])
})
