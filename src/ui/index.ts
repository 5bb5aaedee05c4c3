/** What the screens know without a page. */
export { loadSelfStatus } from './own/self-status.ts'
