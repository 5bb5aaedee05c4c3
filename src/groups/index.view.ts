/** The sheets of groups. */
import { lateRoom } from '../base/late.ts'
import type { Hex } from '../state/types.ts'

const sheets = lateRoom(() => import('./sheets.view.ts'))

export const openCreateGroup = (): Promise<void> => sheets.enter((room) => room.openCreateGroup())
export const openGroupManage = (id: Hex): Promise<void> => sheets.enter((room) => room.openGroupManage(id))
