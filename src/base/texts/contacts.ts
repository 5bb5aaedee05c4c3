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
  'contacts.add': { ru: 'Добавить контакт', en: 'Add a contact' },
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
}
