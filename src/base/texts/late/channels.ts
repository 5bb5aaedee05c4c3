import type { TextTable } from '../../text.ts'

/** The sheets of channels. */
export const channels: TextTable = {
  'chan.new_name_ph': { ru: 'напр. Новости', en: 'e.g. News' },
  'chan.new_hint': {
    ru: 'Название — это просто ярлык, как у контактов. Одинаковые имена бывают у разных каналов: отличает их адрес и подпись, а не название.',
    en: 'The name is just a label, as with contacts. Different channels can have the same name: their address and signature tell them apart.',
  },
  'chan.new_work': {
    ru: 'Создание займёт несколько секунд: устройство решает задачу, которую серверы требуют против спама.',
    en: 'Creating takes a few seconds: your device solves a task that servers ask for against spam.',
  },
  'chan.new_working': { ru: 'Создаём канал…', en: 'Creating the channel…' },
  'chan.enterName': { ru: 'Введите название', en: 'Enter a name' },
  'chan.createFail': { ru: 'Не удалось создать канал', en: 'Couldn’t create the channel' },
  'chan.invite': { ru: 'Пригласить', en: 'Invite' },
  'chan.inviteHint': { ru: 'Кто получит эту ссылку, сможет читать канал.', en: 'Whoever gets this link can read the channel.' },
  'chan.copyLink': { ru: 'Скопировать ссылку', en: 'Copy link' },
  'chan.share': { ru: 'Отправить в чат', en: 'Share to a chat' },
  'chan.set_avatar': { ru: 'Задать аватар', en: 'Set the picture' },
  'chan.delete': { ru: 'Удалить канал', en: 'Delete channel' },
  'chan.deleteConfirm': {
    ru: 'Удалить канал для всех? Это необратимо. Читатели узнают, что канал закрыт, но сохранят то, что уже загрузили.',
    en: 'Delete the channel for everyone? This is irreversible. Readers are told that it has ended, and keep what they have loaded.',
  },
  'chan.unsubscribe': { ru: 'Отписаться', en: 'Unsubscribe' },
  'chan.unsubConfirm': { ru: 'Отписаться от «{name}»?', en: 'Unsubscribe from “{name}”?' },
}
