// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { plugScreens, type Region, type Screens } from '../base/screens.ts'
import { plugSurroundings } from '../messaging/index.ts'
import { recordReplaced } from '../state/news.ts'
import { state } from '../state/state.ts'
import type { Contact } from '../state/types.ts'
import { joinChats } from './chats.ts'
import { watchFront } from './front.view.ts'

vi.mock('../vault/index.ts', async (real) => ({ ...(await real<object>()), save() {} }))

test('the open chat is not unread because another tab, which wrote last, had not seen it', async () => {
  joinChats()
  plugSurroundings({ chatFocused: () => true, onScreen: () => true })
  watchFront()
  const record = (): Contact => ({ name: 'Anna', lastSeen: 0, unread: 7, messages: [] }) as unknown as Contact
  Object.assign(state.contacts, { anna: record(), boris: record() })
  state.selected = 'anna' as never
  recordReplaced.emit({ identityChanged: false })
  await vi.waitFor(() => expect(state.contacts['anna']!.unread).toBe(0))
  expect(state.contacts['boris']!.unread).toBe(7)
})

test('whoever looks on through midnight reads "yesterday" over yesterday’s messages', () => {
  vi.useFakeTimers({ now: new Date('2026-12-31T23:55:00') })
  const repainted: Region[] = []
  plugScreens({ markDirty: (...regions) => void repainted.push(...regions) } as Partial<Screens> as Screens)
  watchFront()
  vi.advanceTimersByTime(4 * 60_000)
  expect(repainted).toEqual([])
  vi.advanceTimersByTime(2 * 60_000)
  expect(repainted).toEqual(['contacts', 'chat'])
  vi.useRealTimers()
})
