import type { TextTable } from '../text.ts'

/** An open conversation: its header, its log, the composer. */
export const chat: TextTable = {
  'chat.emptyTitle': { ru: 'Выберите чат', en: 'Pick a chat' },
  'chat.emptyBody': { ru: 'Сообщения видите только вы и собеседник.', en: 'Only you and the other person can read your messages.' },
  'chat.pane': { ru: 'Переписка', en: 'Conversation' },
  'chat.back': { ru: 'К списку чатов', en: 'Back to the chats' },
  'chat.log': { ru: 'Сообщения', en: 'Messages' },
  'chat.showEarlier': { ru: 'Показать более ранние', en: 'Show earlier messages' },
  'chat.showEarlierN': {
    ru: { one: 'Показать ещё {n} раннее', few: 'Показать ещё {n} ранних', many: 'Показать ещё {n} ранних' },
    en: { one: 'Show {n} earlier message', other: 'Show {n} earlier messages' },
  },
  'composer.ph': { ru: 'Введите сообщение…', en: 'Write a message…' },
}
