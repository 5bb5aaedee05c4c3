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
  'grp.members': { ru: 'участников: {n}', en: { one: '{n} member', other: '{n} members' } },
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
  'saved.delConfirm': { ru: 'Удалить? Другой копии нет.', en: 'Delete it? There is no other copy.' },
  'grp.delHere': { ru: 'Удалить сообщение на этом устройстве?', en: 'Delete this message on this device?' },
  'grp.missed': { ru: 'не получили: {n}', en: 'not reached: {n}' },

  // The sheets
  'grp.newTitle': { ru: 'Новая группа', en: 'New group' },

  // Refusals
  'grp.tooMany': { ru: 'В группе может быть не больше {n} участников', en: 'A group holds at most {n} members' },
  'grp.createFail': { ru: 'Не удалось создать группу', en: 'Couldn’t create the group' },
  'grp.onlyCreatorAdd': { ru: 'только создатель может добавлять', en: 'only the creator can add members' },
  'grp.notAllowedInvite': { ru: 'вам не разрешено приглашать в эту группу', en: 'you’re not allowed to invite to this group' },
  'grp.onlyCreatorBack': { ru: 'Этого человека может вернуть только создатель', en: 'Only the creator can bring this person back' },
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
  'grp.adrift': {
    ru: 'Кто вас пригласил, уже не в группе. Писать снова можно будет, когда устройство создателя выйдет на связь',
    en: 'Whoever invited you is no longer in the group. You can write again once the creator’s device is online',
  },
  'grp.adriftShort': { ru: 'ждёт устройства создателя', en: 'waiting for the creator’s device' },
  'grp.notIn': { ru: 'Вы больше не участник этой группы', en: 'You are no longer in this group' },
}
