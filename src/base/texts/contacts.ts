import type { TextTable } from '../text.ts'

/** Finding people and being found: the own address, adding, one contact's sheet, invitations. */
export const contacts: TextTable = {
  // The own address
  'nav.profile': { ru: 'Профиль', en: 'Profile' },
  'profile.first': { ru: 'Ваш адрес', en: 'Your address' },
  'profile.firstBody': {
    ru: 'Отправьте его другу, и он сможет вам написать. Ни телефона, ни почты для этого не нужно.',
    en: 'Send it to a friend, and they can write to you. No phone number, no e-mail.',
  },
  'profile.my_addr': { ru: 'Мой адрес', en: 'My address' },
  'profile.copy': { ru: 'Скопировать адрес', en: 'Copy the address' },
  'profile.addFriend': { ru: 'Добавить друга', en: 'Add a friend' },
  'profile.friendBody': { ru: 'Друг уже прислал вам свой адрес?', en: 'Did a friend send you theirs?' },
  'toast.copied': { ru: 'Скопировано', en: 'Copied' },
  'contact.selectManually': { ru: 'выделите адрес вручную', en: 'select the address manually' },

  // Adding
  'add.address': { ru: 'Адрес или ссылка', en: 'Address or link' },
  'add.paste': { ru: 'Вставить', en: 'Paste' },
  'add.live.ok': { ru: 'можно добавить', en: 'ready to add' },
  'add.live.known': { ru: 'уже в ваших контактах', en: 'already among your contacts' },
  'add.live.noQueue': {
    ru: 'адрес неполный: попросите друга скопировать его из профиля целиком',
    en: 'this address is incomplete: ask your friend to copy all of it from their profile',
  },
  'add.live.hint': { ru: 'Вставьте адрес целиком, он длинный', en: 'Paste the whole address, it is a long one' },
  'add.type.queue': { ru: 'полный адрес', en: 'full address' },
  'add.type.ext': { ru: 'полный адрес с ключами', en: 'full address with keys' },
  'add.needQueue': {
    ru: 'По этому адресу нельзя написать первым. Попросите друга скопировать адрес из профиля целиком.',
    en: 'Nobody can write first to this address. Ask your friend to copy the whole address from their profile.',
  },
  'add.updated': { ru: 'Контакт обновлён', en: 'Contact updated' },
  'add.unblocked': { ru: 'Контакт больше не игнорируется', en: 'You no longer ignore this contact' },
  'addr.ownAddr': { ru: 'это ваш собственный адрес', en: 'that’s your own address' },
  'addr.notContact': { ru: 'Это адрес канала — нужен адрес контакта', en: 'This is a channel address — a contact address is needed' },

  // One person's sheet
  'contact.title': { ru: 'Контакт', en: 'Contact' },
  'contact.defaultName': { ru: 'контакт', en: 'contact' },
  'contact.name': { ru: 'Имя', en: 'Name' },
  'contact.name_ph': { ru: 'Имя контакта', en: 'Contact name' },
  'contact.bot': { ru: 'Бот', en: 'Bot' },
  'contact.addr_cap': { ru: 'Адрес контакта', en: 'Contact address' },
  'contact.blockToggleBlock': { ru: 'Игнорировать контакт', en: 'Ignore contact' },
  'contact.blockToggleUnblock': { ru: 'Больше не игнорировать', en: 'Unblock contact' },
  'contact.clear': { ru: 'Очистить переписку', en: 'Clear the chat' },
  'contact.delete': { ru: 'Удалить контакт', en: 'Delete the contact' },
  'copy.manual': { ru: 'выделите и скопируйте вручную', en: 'select and copy it by hand' },
  'cf.blockContact': {
    ru: 'Игнорировать «{name}»? Новые сообщения от этого контакта не придут, и он об этом не узнает.',
    en: 'Ignore “{name}”? Their messages will no longer reach you, and they will not be told.',
  },
  'chat.clearConfirm': {
    ru: 'Очистить переписку с «{name}» на этом устройстве? Вернуть её будет нельзя.',
    en: 'Clear the chat with “{name}” on this device? This cannot be undone.',
  },
  'toast.chatCleared': { ru: 'Переписка очищена', en: 'Chat cleared' },
  'toast.clearUnproven': {
    ru: 'Переписка очищена, но старые сообщения хранилище ещё не удалило. Повторите позже.',
    en: 'Chat cleared, but the storage has not deleted the older messages yet. Try again later.',
  },
  'toast.pinned': { ru: 'Чат закреплён', en: 'Chat pinned' },
  'toast.unpinned': { ru: 'Чат откреплён', en: 'Chat unpinned' },
  'toast.muted': { ru: 'Без звука', en: 'Muted' },
  'toast.unmuted': { ru: 'Звук включён', en: 'Unmuted' },

  // Deleting
  'del.title': { ru: 'Удалить контакт?', en: 'Delete the contact?' },
  'del.choice_prompt': {
    ru: '«{name}» и вся переписка исчезнут с этого устройства. Вернуть их будет нельзя.',
    en: '“{name}” and the whole chat will be gone from this device. This cannot be undone.',
  },
  'del.local': { ru: '🗑 Удалить только у меня', en: '🗑 Delete only here' },
  'del.both': { ru: '🔥 Удалить у обоих', en: '🔥 Delete on both sides' },
  'del.both_warn': {
    ru: 'Zelna попросит устройство собеседника стереть переписку. Подтверждения не будет, а сделанные копии останутся.',
    en: 'Zelna will ask the other device to erase the chat too. There is no confirmation, and copies already made stay.',
  },
  'del.no_session': {
    ru: 'Удалить у обоих нельзя: вы с этим контактом ещё не переписывались.',
    en: 'Deleting on both sides is not possible: the two of you have not exchanged messages yet.',
  },
  'al.delQueued': {
    ru: 'Контакт удалён. Просьба стереть переписку отправлена собеседнику.',
    en: 'Contact deleted. The other side has been sent the request to erase the chat.',
  },
  'al.delUnsent': {
    ru: 'Контакт удалён здесь. Просьбу отправить не удалось: у собеседника переписка осталась.',
    en: 'Contact deleted here. The request could not be sent: the other side still has the chat.',
  },
}
