/** Few people copy their account in any one run, so what does it comes late. */
import { lateRoom } from '../base/late.ts'

export const copying = lateRoom(() => import('./room.view.ts'))
export const exportAccount = (): Promise<void> => copying.enter((room) => room.exportAccount())
