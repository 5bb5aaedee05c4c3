/** What stored times look like on every screen that lists them. */
export { dateSepNode, lineNode } from './date-separator.view.ts'
