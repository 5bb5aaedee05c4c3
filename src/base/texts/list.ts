import type { TextTable } from '../text.ts'

/** The frame around the conversations: the list of chats, its search, the navigation, the own status. */
export const list: TextTable = {
  'nav.chats': { ru: 'Чаты', en: 'Chats' },
  'nav.contacts': { ru: 'Контакты', en: 'Contacts' },
  'nav.more': { ru: 'Ещё', en: 'More' },
  'nav.profile': { ru: 'Профиль', en: 'Profile' },
  'nav.settings': { ru: 'Настройки', en: 'Settings' },
  'rail.aria': { ru: 'Разделы', en: 'Sections' },
  'rail.all': { ru: 'Все чаты', en: 'All chats' },
  'rail.lock': { ru: 'Заблокировать', en: 'Lock' },
  'rail.toLight': { ru: 'Светлая тема', en: 'Light theme' },
  'rail.toDark': { ru: 'Тёмная тема', en: 'Dark theme' },
  'menu.saved': { ru: 'Избранное', en: 'Saved' },
  'menu.about': { ru: 'О Zelna', en: 'About Zelna' },
  'contacts.add': { ru: 'Добавить контакт', en: 'Add a contact' },

  'search.ph': { ru: 'Поиск', en: 'Search' },

  'title.unread': {
    ru: { one: 'Новое сообщение', few: 'Новых сообщения', many: 'Новых сообщений' },
    en: { one: 'New message', other: 'New messages' },
  },
  'prev.none': { ru: 'Сообщений пока нет', en: 'No messages yet' },
  'prev.you': { ru: 'Вы: ', en: 'You: ' },
  'prev.channelPost': { ru: 'Пост из канала «{name}»', en: 'Post from “{name}”' },
  'channelName.fallback': { ru: 'Канал', en: 'Channel' },
  'prev.voice': { ru: 'Голосовое сообщение · {dur}', en: 'Voice message · {dur}' },
  'prev.vnote': { ru: 'Видеосообщение · {dur}', en: 'Video message · {dur}' },
  'prev.image': { ru: 'Фото', en: 'Photo' },
  'prev.file': { ru: 'Файл', en: 'File' },
  'link.contact': { ru: 'Контакт', en: 'Contact' },
  'link.channel': { ru: 'Канал', en: 'Channel' },
  'contact.unknown': { ru: 'не в контактах', en: 'not in your contacts' },

  'presence.onlyYou': { ru: 'только вы', en: 'only you' },
  'presence.onlineLc': { ru: 'в сети', en: 'online' },
  'presence.awayLc': { ru: 'отошёл', en: 'away' },
  'presence.dndLc': { ru: 'не беспокоить', en: 'do not disturb' },
  'presence.offline': { ru: 'не в сети', en: 'offline' },
  'presence.lastSeen': { ru: 'был(а) в сети: {rel}', en: 'last seen: {rel}' },
}
