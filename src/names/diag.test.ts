import { expect, test, vi } from 'vitest'
import { nsDiagLine } from './diag.ts'

const late = vi.hoisted(() => ({ hasNames: true, failures: 0, diag: undefined as object | undefined }))
vi.mock('./late.ts', () => ({
  hasNames: () => late.hasNames, namesFailures: () => late.failures, namesRoomNow: () => late.diag && { diag: () => late.diag },
}))

test('a shell’s panel says how names stand, also where they never came', () => {
  expect(nsDiagLine()).toBe('ns=not loaded')
  late.failures = 2
  expect(nsDiagLine()).toBe('ns=boot failed ×2')
  const entry = { key: '0badcafe', ygg: true, ready: true }
  late.diag = { iso: true, names: 3, namesYgg: 1, up: 2, entry, pin: { h: 1200, age: 3 * 3600 + 60 } }
  expect(nsDiagLine()).toBe('ns= mode clearnet iso · relays 3 (ygg 1, up 2) · entry 0badcafe ygg ready · pin h1200 3h old')
  late.diag = { ...late.diag, entry: undefined, last: { key: 'ab12cd34', ygg: false, err: 'timeout', ago: 40 } }
  expect(nsDiagLine()).toBe('ns= mode clearnet iso · relays 3 (ygg 1, up 2) · entry — · last ab12cd34 clearnet 40s ago: timeout · why entry · pin h1200 3h old')
  late.hasNames = false
  expect(nsDiagLine()).toBe('')
})
