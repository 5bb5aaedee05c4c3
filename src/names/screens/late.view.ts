import { rareRoom } from '../../base/late.ts'

declare const __FIRST_REGISTRY__: boolean | undefined
const isFirst = typeof __FIRST_REGISTRY__ !== 'undefined' && __FIRST_REGISTRY__

/** All screens of names. */
export const screens = isFirst ? rareRoom(() => import('../former/screens/room.view.ts')) : rareRoom(() => import('./room.view.ts'))
