/** The "+": whatever can be added or begun. */
import { t } from '../../base/text.ts'
import { openCreateChannel } from '../../channels/index.view.ts'
import { openAddContact } from '../../contacts/index.view.ts'
import { openCreateGroup } from '../../groups/index.view.ts'
import { isNarrow, justClosed, showListMenu } from '../../kit/index.view.ts'

const BELOW = 6
/** At large text the menu would leave the column of the list. */
const LEAST_WIDTH = 240

export function openCreateMenu(event: MouseEvent): void {
  const button = event.currentTarget as HTMLElement
  event.stopPropagation()
  if (justClosed(button, event)) return
  const { right, bottom } = button.getBoundingClientRect()
  const column = button.closest('#side')?.getBoundingClientRect()
  const room = column && !isNarrow() ? Math.round(right - column.left - 8) : 0
  showListMenu(right, bottom + BELOW, [
    [t('contacts.add'), openAddContact, { id: 'cmAdd', icon: 'person-add', desc: t('create.contactSub') }],
    [t('grp.newTitle'), openCreateGroup, { id: 'cmGroup', icon: 'people', desc: t('create.groupSub') }],
    [t('chan.new_title'), openCreateChannel, { id: 'cmChannel', icon: 'channel', desc: t('create.channelSub') }],
  ], { right: true, owner: button, cls: 'createmenu', focus: !event.detail, ...(room >= LEAST_WIDTH && { maxW: room }) })
}
