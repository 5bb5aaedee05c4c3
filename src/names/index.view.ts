/** What leads to the screens of names. They come with the first press, or once their network is there. */
import { rareRoom } from '../base/late.ts'
import { markDirty } from '../base/screens.ts'
import { whenIdle } from '../base/time.ts'
import type { NameScreens } from '../contacts/index.ts'
import { namesMoved, namesState } from './now.ts'
import type { NamesRow, NameWay } from './screens/rows.view.ts'

export type { NamesRow } from './screens/rows.view.ts'

const screens = rareRoom(() => import('./screens/room.view.ts'))

export const openName = (name: string): Promise<void> => screens.enter((room) => room.openName(name))

/** For the lists that lead everywhere. */
export const namesRows = (): readonly NamesRow[] => screens.room?.rows() ?? []
export const nameWay = (text: string): NameWay | undefined => screens.room?.way(text)

/** For the sheets of people. */
export const nameWays: NameScreens = {
  hint: () => screens.room?.hint(), way: nameWay, linesOf: (person) => screens.room?.linesOf(person) ?? [],
}

/** The first start has better things to do. */
const LATEST_MS = 3000

export function awaitNames(): void {
  namesMoved.on(() => {
    if (screens.room || namesState().network === 'none') return
    whenIdle(() => void screens.load().then(() => markDirty('contacts', 'nav')).catch(() => {}), LATEST_MS)
  })
}
