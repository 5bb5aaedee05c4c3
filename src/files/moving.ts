import { carried } from './relays.ts'
import { ptxRuns } from './spread/fetch.ts'

/** Files of people are under way, or were a moment ago: what nobody waits for steps aside. */
export const filesMove = (): boolean => ptxRuns() || carried()
