import type { TextTable } from '../text.ts'

/** Taking the account along: its file, and the password that seals it. */
export const backup: TextTable = {
  // The password of a file
  'back.pwTitle': { ru: 'Пароль резервной копии', en: 'Backup password' },
  'back.pwFile': { ru: 'Пароль файла аккаунта', en: 'Account-file password' },
  'backup.desc': {
    ru: 'Файл запечатывается этим паролем. Без него копию не откроет никто, и восстановить его нельзя.',
    en: 'The file is sealed with this password. Nobody opens the copy without it, and it cannot be recovered.',
  },
  'backup.rule': {
    ru: 'Не короче 8 символов, с заглавной буквой, цифрой и особым символом.',
    en: 'At least 8 characters, with an uppercase letter, a digit and a special character.',
  },
  'back.descImport': { ru: 'Тот, которым файл был запечатан.', en: 'The one that the file was sealed with.' },
  'back.enterPw': { ru: 'введите пароль', en: 'enter the password' },
  'back.accPwTitle': { ru: 'Пароль аккаунта', en: 'Account password' },
  'back.accPwDesc': {
    ru: 'Файл запечатывается паролем, которым вы открываете Zelna. На новом устройстве его спросят снова.',
    en: 'The file is sealed with the password that opens your Zelna. The new device asks for it again.',
  },
  'back.setAccPwTitle': { ru: 'Задайте пароль аккаунта', en: 'Set an account password' },
  'back.setAccPwDesc': {
    ru: 'У аккаунта ещё нет пароля, а без него файл открыл бы любой. Этим паролем вы будете открывать Zelna здесь и на новом устройстве. Восстановить его нельзя.',
    en: 'The account has no password yet, and without one anybody could open the file. From now on it opens Zelna here and on the new device. It cannot be recovered.',
  },
  'back.importPwDesc': {
    ru: 'Тот, которым аккаунт открывался, когда его сохраняли. Он останется паролем и на этом устройстве.',
    en: 'The one that opened the account when it was saved. It stays its password on this device, too.',
  },
  'back.wrongAccPw': { ru: 'Неверный пароль аккаунта', en: 'Wrong account password' },

  // Coming back
  'cf.importReplace': {
    ru: 'Аккаунт из файла займёт место того, что на этом устройстве. Нынешний сотрётся: ключи, контакты, переписка и файлы.',
    en: 'The account from the file takes the place of the one on this device, which is erased: keys, contacts, messages and files.',
  },
  'imp.replace': { ru: 'Заменить', en: 'Replace' },
  'imp.errCorruptFile': { ru: 'Файл повреждён или это не файл аккаунта. Ничего не изменено.', en: 'The file is damaged or no account file. Nothing was changed.' },
  'imp.errNotZelna': { ru: 'Это не файл аккаунта Zelna. Ничего не изменено.', en: 'This is no Zelna account file. Nothing was changed.' },
  'imp.errUnencrypted': {
    ru: 'Этот файл не защищён паролем, а такой мог подделать кто угодно. Ничего не изменено.',
    en: 'This file is not sealed with a password, so anybody could have forged it. Nothing was changed.',
  },
  'imp.errKdf': {
    ru: 'Файл требует больше памяти или времени, чем бывает у настоящих. Ничего не изменено.',
    en: 'The file asks for more memory or time than any real one does. Nothing was changed.',
  },
  'imp.errWrongPw': { ru: 'Пароль неверен, или файл повреждён. Ничего не изменено.', en: 'Wrong password, or a damaged file. Nothing was changed.' },
  'imp.errCorruptAcc': {
    ru: 'Файл открылся, но аккаунт в нём этой версии непонятен. Ничего не изменено.',
    en: 'The file opened, but this version cannot read the account in it. Nothing was changed.',
  },
  'imp.errBusy': {
    ru: 'Прежний аккаунт ещё занят отправкой или приёмом. Ничего не изменено, попробуйте через минуту.',
    en: 'The present account is still sending or receiving. Nothing was changed, try again in a minute.',
  },
  'imp.errNoRoom': {
    ru: 'Аккаунту из файла не хватило места. Прежний остался как был. Освободите место и попробуйте снова.',
    en: 'There is no room for the account from the file. The present one stays as it was. Free up space and try again.',
  },
  'bk.kdfFail': {
    ru: 'Не хватило памяти, чтобы вычислить ключ файла (Argon2id, 768 МБ). Закройте другие приложения и попробуйте снова.',
    en: 'Not enough memory to compute the account file key (Argon2id 768 MiB). Close other apps and try again.',
  },
  'bk.impPutFail': {
    ru: 'Вложения, которые не удалось записать: {n} ({err}).',
    en: 'Attachment records that could not be written: {n} ({err}).',
  },
}
