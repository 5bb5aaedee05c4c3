import { rareRoom } from '../base/late.ts'

/** All screens of names. */
export const screens = rareRoom(() => import('./screens/room.view.ts'))
