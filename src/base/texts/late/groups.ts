import type { TextTable } from '../../text.ts'

/** The sheets of groups. */
export const groups: TextTable = {
  'grp.timerOff': { ru: 'выключены', en: 'off' },
  'grp.namesShown': { ru: 'Участники увидят имена, которые вы дали остальным.', en: 'Members see the names that you gave to the others.' },
  'grp.newNamePh': { ru: 'Название группы', en: 'Group name' },
  'grp.pickMembers': {
    ru: 'Выберите участников (только контакты, которым уже можно писать):',
    en: 'Choose members (only contacts you can already message):',
  },
  'grp.noFullCardContacts': {
    ru: 'Нет контактов с полным адресом. Добавьте контакт по его адресу.',
    en: 'No contacts with a full address. Add a contact by their address.',
  },
  'grp.create': { ru: 'Создать', en: 'Create' },
  'grp.rename': { ru: 'Переименовать', en: 'Rename' },
  'toast.renamed': { ru: 'Переименовано', en: 'Renamed' },
  'grp.disappear': { ru: 'Исчезающие сообщения: {ttl}', en: 'Disappearing messages: {ttl}' },
  'grp.disappearWhose': {
    ru: 'Ваши сообщения исчезнут у всех, а на этом устройстве — сообщения всех участников.',
    en: 'Your messages disappear for everybody, and on this device everybody’s do.',
  },
  'grp.invitePolicy': { ru: 'Кто может приглашать', en: 'Who can invite' },
  'grp.invPolAll': { ru: 'Все участники', en: 'All members' },
  'grp.invPolAdmins': { ru: 'Выбранные', en: 'Selected' },
  'grp.addMember': { ru: '+ Добавить участника', en: '+ Add member' },
  'grp.addMemberNoCard': { ru: '+ Добавить участника — нет контактов с полной картой', en: '+ Add member — no contacts with a full card' },
  'grp.limitFull': { ru: 'Предел участников ({n})', en: 'Member limit ({n})' },
  'grp.add': { ru: 'Добавить', en: 'Add' },
  'grp.added': { ru: 'добавлен', en: 'added' },
  'group.you': { ru: 'Вы', en: 'You' },
  'group.creator': { ru: 'создатель', en: 'creator' },
  'group.admin': { ru: 'администратор', en: 'admin' },
  'grp.canInvite': { ru: 'может приглашать', en: 'can invite' },
  'grp.remove': { ru: 'Удалить', en: 'Remove' },
  'grp.disband': { ru: 'Распустить группу для всех', en: 'Disband the group for everyone' },
  'grp.removeConfirm': { ru: '{name} больше не увидит новых сообщений этой группы. Удалить?', en: '{name} will see no new messages of this group. Remove them?' },
  'grp.disbandConfirm': {
    ru: 'Распустить «{name}» для всех? История чата будет стёрта у всех участников. Отменить это нельзя.',
    en: 'Disband «{name}» for everyone? Chat history will be erased for all members. This can’t be undone.',
  },
  'grp.disbandYes': { ru: 'Распустить', en: 'Disband' },
  'grp.leave': { ru: 'Покинуть группу', en: 'Leave the group' },
  'grp.leaveYes': { ru: 'Покинуть', en: 'Leave' },
  'grp.leaveConfirm': { ru: 'Покинуть «{name}»?', en: 'Leave «{name}»?' },
}
