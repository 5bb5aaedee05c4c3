import { expect, test, vi } from 'vitest'
import { lateRoom, rareRoom, warmRooms } from './late.ts'
import { plugScreens } from './screens.ts'
import { t } from './text.ts'

test('a press that a hanging line never answers says so too', async () => {
  vi.useFakeTimers()
  const toast = vi.fn()
  plugScreens({ toast, uiAlert: async () => {}, uiConfirm: async () => false, uiPrompt: async () => undefined, markDirty() {} })
  const pressed = rareRoom(() => new Promise<object>(() => {})).enter(() => 'in')
  await vi.advanceTimersByTimeAsync(20_000)
  expect([await pressed, toast.mock.calls]).toEqual([undefined, [[t('common.notLoaded')]]])
  vi.useRealTimers()
})

test('a press that finds no network says so, the next one enters, and from then on a press is answered within itself', async () => {
  const toast = vi.fn()
  plugScreens({ toast, uiAlert: async () => {}, uiConfirm: async () => false, uiPrompt: async () => undefined, markDirty() {} })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const wire = vi.fn()
  const from = vi.fn(async () => ({ wire, open: (name: string) => name }))
  from.mockRejectedValueOnce(new Error('no network'))
  const sheet = lateRoom(from)

  expect(await sheet.enter(({ open }) => open('first'))).toBeUndefined()
  expect(toast.mock.calls).toEqual([[t('common.notLoaded')]])
  expect(await Promise.all([sheet.enter(({ open }) => open('second')), warmRooms()])).toEqual(['second', undefined])
  let entered = false
  void sheet.enter(() => (entered = true))
  expect([entered, from.mock.calls.length, wire.mock.calls.length]).toEqual([true, 2, 1])
})
