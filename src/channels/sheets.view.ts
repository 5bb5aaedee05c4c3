/** Loaded late, with their words. */
import { addTexts } from '../base/text.ts'
import { channels } from '../base/texts/late/channels.ts'

export { openCreateChannel } from './create.view.ts'
export { openChannelMenu } from './menu.view.ts'

export const wire = (): void => addTexts(channels)
