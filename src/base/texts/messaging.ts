import type { TextTable } from '../text.ts'

/** What the client says by itself in a chat or about a message: how it travels, and what happened to its protection. */
export const messaging: TextTable = {
  'reply.you': { ru: 'Вы', en: 'You' },
  'reply.unproven': { ru: 'Со слов {name}', en: 'As quoted by {name}' },
  'ttl.l30s': { ru: '30 с', en: '30 s' },
  'ttl.l1m': { ru: '1 мин', en: '1 min' },
  'ttl.l1h': { ru: '1 ч', en: '1 h' },
  'ttl.l1d': { ru: '1 дн', en: '1 d' },
  'ttl.l1w': { ru: '1 нед', en: '1 wk' },

  'send.tooLong': {
    ru: 'Сообщение слишком длинное: разделите его на части', en: 'The message is too long: split it into parts',
  },
  'send.noQueueFirst': {
    ru: 'Этому человеку пока нельзя написать: попросите у него полный адрес',
    en: 'This person can’t be reached yet: ask them for their full address',
  },
  'send.noQueueReply': {
    ru: 'Ответ пока некуда отправить: попросите у собеседника полный адрес',
    en: 'There is nowhere to send the answer yet: ask the other person for their full address',
  },
  'msg.retryOffline': { ru: 'Нет связи: сообщение уйдёт само, когда она появится', en: 'Offline: the message goes by itself once you are back' },
  'msg.retryFail': { ru: 'Снова не получилось отправить', en: 'It still couldn’t be sent' },
  'toast.peerCleared': { ru: 'Собеседник очистил переписку', en: 'The other person cleared the chat' },

  'sys.queuedOffline': {
    ru: 'Собеседник ещё ни разу не был в сети. Сообщение дойдёт, когда он появится.',
    en: 'The other person hasn’t been online yet. The message arrives once they are.',
  },
  'sys.migratedSend': {
    ru: 'Ваш аккаунт переехал на другое устройство: пишите оттуда', en: 'Your account moved to another device: write from there',
  },
  'sys.cryptoErr': { ru: 'Сообщение не удалось зашифровать: {e}', en: 'The message couldn’t be encrypted: {e}' },
  'sys.noteMissing': {
    ru: { one: 'Не дошло {n} сообщение собеседника', few: 'Не дошло {n} сообщения собеседника', many: 'Не дошло {n} сообщений собеседника' },
    en: { one: '{n} message from the other person got lost', other: '{n} messages from the other person got lost' },
  },
  'sys.secureRestored': { ru: '🟢 Защищённая связь восстановлена', en: '🟢 The secure connection was restored' },
  'sys.keyChanged': {
    ru: '🔓 Ключ собеседника сменился. Если вы этого не ждали, сверьте код: «Шифрование»',
    en: '🔓 The other person’s key changed. If you didn’t expect that, compare codes: «Encryption»',
  },
  'sys.peerCouldNotDecrypt': {
    ru: 'Собеседник не смог прочесть последние сообщения. Напишите ему, и связь восстановится.',
    en: 'The other person couldn’t read the latest messages. Write to them, and the connection is restored.',
  },
  'sys.deadInitReq': {
    ru: 'Этот человек написал вам, но сообщение не открылось. Ответьте, и он отправит его снова.',
    en: 'This person wrote to you, but the message can’t be opened. Answer, and it will be sent again.',
  },
  'sys.botRestarted': { ru: 'Бот перезапустился, связь с ним обновлена', en: 'The bot restarted, and the connection was renewed' },

  'sys.pskPeerOn': {
    ru: '🔐 Собеседник включил общий секрет. Введите такой же: «Шифрование»',
    en: '🔐 The other person turned on a shared secret. Enter the same one: «Encryption»',
  },
  'sys.pskPeerReset': { ru: '🔓 Собеседник убрал общий секрет', en: '🔓 The other person removed the shared secret' },
  'sys.pskPeerResetKept': {
    ru: '🔓 Собеседник убрал общий секрет, у вас он остался. Если вы так договорились, уберите его и здесь: «Шифрование»',
    en: '🔓 The other person removed the shared secret, yours is still there. If you agreed on that, remove it here too: «Encryption»',
  },
  'sys.pskLockedHint': {
    ru: '🔒 Сообщение закрыто общим секретом. Введите его, чтобы прочесть: «Шифрование»',
    en: '🔒 This message is locked with a shared secret. Enter it to read: «Encryption»',
  },
  'sys.pskDesync': {
    ru: '🔓 Собеседник пока не использует общий секрет. Проверьте, что он введён у обоих: «Шифрование»',
    en: '🔓 The other person does not use the shared secret yet. Check that you both entered it: «Encryption»',
  },
  'sys.pskMismatch': {
    ru: '🔓 Общие секреты не совпадают. Введите одинаковые: «Шифрование»',
    en: '🔓 Your shared secrets differ. Enter the same one: «Encryption»',
  },
  'sys.verifiedByPsk': {
    ru: '🟢 Общий секрет совпал у обоих: собеседник подтверждён', en: '🟢 You both have the same secret: the other person is confirmed',
  },
  'sys.pskConfirmedWeak': {
    ru: '🔐 Общий секрет совпал. Его можно подобрать, поэтому сверьте ещё и код: «Шифрование»',
    en: '🔐 Your shared secrets match. This one could be guessed, so compare codes as well: «Encryption»',
  },
  'panic.compromise': {
    ru: 'Этот человек подал сигнал бедствия: его могли заставить открыть Zelna. Не пишите ему о важном.',
    en: 'This person raised an alarm: they may have been forced to open Zelna. Don’t write anything sensitive to them.',
  },
}
