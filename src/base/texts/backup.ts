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
  'back.wrongAccPw': { ru: 'Неверный пароль аккаунта', en: 'Wrong account password' },
}
