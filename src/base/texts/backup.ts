import type { TextTable } from '../text.ts'

/** Taking the account along: its file, and the password that seals it. */
export const backup: TextTable = {
  'backup.rule': {
    ru: 'Не короче 8 символов, с заглавной буквой, цифрой и особым символом.',
    en: 'At least 8 characters, with an uppercase letter, a digit and a special character.',
  },
  'back.accPwDesc': {
    ru: 'Аккаунт уходит под паролем, которым вы открываете Zelna. На новом устройстве его спросят снова.',
    en: 'The account leaves sealed with the password that opens your Zelna. The new device asks for it again.',
  },
  'back.setAccPwDesc': {
    ru: 'У аккаунта ещё нет пароля, а без него перенос открыл бы любой. Этим паролем вы будете открывать Zelna здесь и на новом устройстве. Восстановить его нельзя.',
    en: 'The account has no password yet, and without one anybody could open what leaves. From now on it opens Zelna here and on the new device. It cannot be recovered.',
  },
  'set.tab.acc': { ru: 'Аккаунт', en: 'Account' },
  'set.transfer': { ru: 'Перенос аккаунта', en: 'Account transfer' },
  'set.export_file': { ru: 'Экспорт файлом', en: 'Export to a file' },
  'set.import_file': { ru: 'Импорт файлом', en: 'Import from a file' },
  'set.transfer_hint': {
    ru: 'В файл попадают ключи, контакты, вся переписка и вложения. После экспорта это устройство продолжает работать. Не пользуйтесь одним аккаунтом на двух устройствах сразу: сообщения придут то на одно, то на другое. Импорт заменяет нынешний аккаунт.',
    en: 'The file holds your keys, contacts, all messages and attachments. This device goes on working after an export. Do not use one account on two devices at once: messages would arrive on one or the other. An import replaces the present account.',
  },
  'pf.haveAcc': { ru: 'Уже есть аккаунт? Перенесите его', en: 'Already have an account? Transfer it' },
  'onb.fromFile': { ru: 'Из файла аккаунта', en: 'From account file' },
  'xfer.hint': {
    ru: 'На старом устройстве откройте {path}, потом выберите сохранённый файл здесь. Он займёт место этого нового, пустого аккаунта. После переноса Zelna ещё раз спросит пароль.',
    en: 'On your old device, open {path}, then pick the saved file here. It replaces this new, empty account. Zelna asks for the password once more after the transfer.',
  },
  'ss.backupTitle': { ru: 'Сохраните копию', en: 'Save a backup' },
  'bkc.why': {
    ru: 'Никто не сможет вернуть вам аккаунт, если вы потеряете это устройство или браузер сотрёт данные. Один файл сохранит его.',
    en: 'If you lose this device, or the browser clears its data, nobody can give you back your account. One file keeps it safe.',
  },
  'bkc.last': { ru: 'Последняя копия: {date}', en: 'Last backup: {date}' },
  'bkc.none': { ru: 'Копии ещё нет.', en: 'There is no backup yet.' },
  'pwc.title': { ru: 'Защитите свои чаты', en: 'Protect your chats' },
  'dev.pwBarWeb': {
    ru: 'У аккаунта нет пароля: любой, у кого есть это устройство, откроет ваши чаты. Задайте пароль.',
    en: 'The account has no password — anyone with access to this device can open your chats. Set a password.',
  },
  'dev.pwBtn': { ru: 'Задать пароль', en: 'Set a password' },
}
