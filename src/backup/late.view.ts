/** Few people copy their account in any one run, so what does it comes late. */
import { lateRoom } from '../base/late.ts'
import { amSecondary } from '../vault/index.ts'
import { endCutImport } from './importing/mark.ts'

export const copying = lateRoom(() => import('./room.view.ts'))
export const exportAccount = (): Promise<void> => copying.enter((room) => room.exportAccount())

/** At a start: whether all came back, and when friends will be heard of. */
export function tellLastImport(): void {
  const news = amSecondary() ? undefined : endCutImport()
  if (news) void copying.enter((room) => room.tellImport(news))
}
