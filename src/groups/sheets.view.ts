/** Loaded late. */

export { openCreateGroup } from './create.view.ts'
export { openGroupManage } from './manage.view.ts'
