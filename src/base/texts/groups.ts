import type { TextTable } from '../text.ts'

export const groups: TextTable = {
  'groupName.fallback': { ru: 'Группа', en: 'Group' },

  // The list and the chat
  'grp.noneHint': { ru: 'Групп пока нет. Нажмите «+», чтобы создать группу.', en: 'No groups yet. Press “+” to create a group.' },
  'create.contactSub': { ru: 'По адресу, QR-коду или ссылке на канал', en: 'By address, QR code or channel link' },
  'create.groupSub': { ru: 'Разговор на нескольких человек', en: 'A conversation for several people' },
  'grp.invFrom': { ru: 'приглашение от ', en: 'invite from ' },
  'grp.invited': { ru: 'Вас приглашают в группу', en: 'You are invited to a group' },
  'grp.accept': { ru: 'Принять', en: 'Accept' },
  'grp.decline': { ru: 'Отклонить', en: 'Decline' },
  'grp.members': { ru: 'участников: {n}', en: '{n} member(s)' },
  'grp.youCreator': { ru: ' · вы создатель', en: ' · you’re the creator' },
  'grp.forkShort': { ru: 'история участников расходится', en: 'member history differs' },
  'grp.forkWarn': {
    ru: 'Создатель группы подписал две разные истории участников. Состав может отличаться у разных людей.',
    en: 'The creator of this group signed two different member histories. Others may see other people in it.',
  },
  'grp.forkToast': { ru: '«{name}»: история участников расходится', en: '“{name}”: the member history differs' },
  'grp.none': { ru: 'Напишите первое сообщение группе.', en: 'Write the first message to the group.' },
  'grp.clearConfirm': {
    ru: 'Очистить «{name}» на этом устройстве? У других участников всё останется.',
    en: 'Clear «{name}» on this device? The other members keep everything.',
  },
  'grp.delForAll': { ru: 'Удалить сообщение у всех участников?', en: 'Delete this message for all members?' },
  'grp.delHere': { ru: 'Удалить сообщение на этом устройстве?', en: 'Delete this message on this device?' },
  'grp.timerOff': { ru: 'выключены', en: 'off' },
  'grp.missed': { ru: 'не получили: {n}', en: 'not reached: {n}' },

  // The sheets
  'grp.newTitle': { ru: 'Новая группа', en: 'New group' },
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
  'grp.disbandConfirm': {
    ru: 'Распустить «{name}» для всех? История чата будет стёрта у всех участников. Отменить это нельзя.',
    en: 'Disband «{name}» for everyone? Chat history will be erased for all members. This can’t be undone.',
  },
  'grp.leave': { ru: 'Покинуть группу', en: 'Leave the group' },
  'grp.leaveConfirm': { ru: 'Покинуть «{name}»?', en: 'Leave «{name}»?' },

  // Refusals
  'grp.tooMany': { ru: 'В группе может быть не больше {n} участников', en: 'A group holds at most {n} members' },
  'grp.createFail': { ru: 'Не удалось создать группу', en: 'Couldn’t create the group' },
  'grp.onlyCreatorAdd': { ru: 'только создатель может добавлять', en: 'only the creator can add members' },
  'grp.notAllowedInvite': { ru: 'вам не разрешено приглашать в эту группу', en: 'you’re not allowed to invite to this group' },
  'grp.alreadyMember': { ru: 'уже участник', en: 'already a member' },
  'grp.limit': { ru: 'достигнут предел ({n})', en: 'limit reached ({n})' },
  'grp.invitedMany': {
    ru: 'Вы пригласили уже многих: дальше приглашает создатель', en: 'You have invited many already: the creator can add more',
  },
  'grp.needFullCard': {
    ru: 'нужна полная карта участника (адрес + очередь доставки)', en: 'need the member’s full card (address + delivery queue)',
  },
  'grp.migrated': { ru: 'мигрировано', en: 'migrated' },
  'grp.behind': {
    ru: 'Резервная копия старее группы. Подождите, пока ответят участники: это может занять час.',
    en: 'This copy is older than the group. Wait until its members have answered: this may take an hour.',
  },
  'grp.errApply': { ru: 'ошибка', en: 'error' },
  'grp.onlyCreatorRemove': { ru: 'только создатель может удалять', en: 'only the creator can remove members' },
  'grp.onlyCreator': { ru: 'только создатель', en: 'creator only' },
  'grp.emptyName': { ru: 'пустое имя', en: 'empty name' },
  'grp.noMember': { ru: 'нет участника', en: 'no such member' },
  'grp.leftBefore': { ru: 'Вы уже покинули группу «{name}»', en: 'You had already left “{name}”' },
  'grp.notIn': { ru: 'Вы больше не участник этой группы', en: 'You are no longer in this group' },
}
