// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { streamSeconds } from './pace.ts'
import { plugCodes } from './ports.ts'
import { beginOpticalExport, stopOpticalExport } from './show.view.ts'

vi.mock('./draw.view.ts', () => ({ renderQrToCanvas() {} }))
vi.mock('./code.ts', () => ({ ensureQR: async () => true }))

test('codes on the screen hold the lock off for three times as long as they may need, and until the sheet is closed', async () => {
  document.body.innerHTML = '<div class="modal" id="sheet"><canvas></canvas></div>'
  const held: (number | 'end')[] = []
  plugCodes({ keepOpen: (ms) => (held.push(ms), () => void held.push('end')) })
  const payload = new Uint8Array(100_000)
  await beginOpticalExport(payload, 'sheet')
  expect(held).toEqual([3000 * streamSeconds(payload.length)])
  stopOpticalExport()
  expect(held.at(-1)).toBe('end')
})
