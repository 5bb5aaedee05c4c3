/** The sheets of groups. */
export { openCreateGroup } from './create.view.ts'
export { openGroupManage } from './manage.view.ts'
