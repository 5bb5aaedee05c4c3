/** Loaded late. */

export { openCreateChannel } from './create.view.ts'
export { openChannelMenu } from './menu.view.ts'
