/** Few compare codes in any one run: their sheet comes late. */
import { lateRoom } from '../../../base/late.ts'

const panel = lateRoom(() => import('./panel.view.ts'))

export const openEnc = (): void => void panel.enter((room) => room.openEnc())
/** Before it came it was not open. */
export const refreshEnc = (): void => panel.room?.refreshEnc()
