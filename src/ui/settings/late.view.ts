/** Few open their settings in any one run, so they come late, with the sheets that they lead to. */
import { lateRoom } from '../../base/late.ts'
import type { Pane } from './page.view.ts'

const page = lateRoom(() => import('./page.view.ts'))

export const openSettings = (): void => void page.enter((room) => room.openSettings())
/** To one of their sections. */
export const openSettingsAt = (pane: Pane): void => void page.enter((room) => room.openSettingsAt(pane))
export const openStorage = (): void => void page.enter((room) => room.openStorageModal())
// Before they came they were not open, and nothing in them was written in another language.
export const relabelSettings = (): void => page.room?.relabelSettings()
export const settingsBack = (): boolean => !!page.room?.settingsBack()
