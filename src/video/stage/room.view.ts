/** What plays videos, loaded when the first one stands in a conversation. */
export { vidLbClose, vidLbShow, wireStage } from './stage.view.ts'
export { vidLbKey } from './keys.view.ts'
export { vidLbTapEaten } from './idle.view.ts'
export { vidElUnload } from './element.view.ts'
