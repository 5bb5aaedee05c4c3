/** What stored times look like on every screen that lists them. */
export { dateSepNode } from './date-separator.view.ts'
