import { isHeld } from '../lock/index.ts'

/**
 * The account is on its way into a file or out of one, or before another device's camera. A page that ended now would leave half of
 * it, and the place of an earlier copy empty.
 */
export const accountTravels = (): boolean => ['export', 'import', 'move', 'codes'].some(isHeld)
