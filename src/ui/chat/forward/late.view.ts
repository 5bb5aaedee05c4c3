/** Where something is to go is asked on a sheet that comes late. */
import { lateRoom } from '../../../base/late.ts'
import type { Message } from '../../../state/types.ts'
import type { Pass } from './forward.ts'

const picker = lateRoom(() => import('./picker.view.ts'))

export const openMsgForwardPicker = (msg: Message, pass: Pass): void => void picker.enter((room) => room.openMsgForwardPicker(msg, pass))
export const openShareCard = (card: string, label?: string): void => void picker.enter((room) => room.openShareCard(card, label))
