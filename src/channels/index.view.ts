/** The sheets of channels. */
export { openCreateChannel } from './create.view.ts'
export { openChannelMenu } from './menu.view.ts'
