/** Loaded late, with their words. */
import { addTexts } from '../base/text.ts'
import { groups } from '../base/texts/late/groups.ts'

export { openCreateGroup } from './create.view.ts'
export { openGroupManage } from './manage.view.ts'

export const wire = (): void => addTexts(groups)
