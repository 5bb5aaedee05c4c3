/** The sheets of channels. */
import { lateRoom } from '../base/late.ts'
import type { Hex } from '../state/types.ts'

const sheets = lateRoom(() => import('./sheets.view.ts'))

export const openCreateChannel = (): Promise<void> => sheets.enter((room) => room.openCreateChannel())
export const openChannelMenu = (id: Hex): Promise<void> => sheets.enter((room) => room.openChannelMenu(id))
