import type { NetPane } from '../../transport/index.view.ts'

/** What a shell adds to the network settings. A browser has none. */
export let shellPane: NetPane | undefined
export const plugNetPane = (pane: NetPane | undefined): void => void (shellPane = pane)
