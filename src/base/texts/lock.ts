import type { TextTable } from '../text.ts'

/** The unlock screen, both passwords, and the security settings. */
export const lock: TextTable = {
  'unlock.title': { ru: 'Введите пароль', en: 'Enter your password' },
  'unlock.open': { ru: 'Открыть', en: 'Open' },
  'unlock.reset': { ru: 'Сбросить данные аккаунта', en: 'Reset the account data' },
  'unlock.corrupt': {
    ru: 'Запись аккаунта на этом устройстве повреждена или создана более новой версией Zelna, поэтому открыть её нельзя. Пока ничего не изменено. Начать заново можно, только сбросив данные.',
    en: 'The account record on this device is damaged or was written by a newer version of Zelna, so it cannot be opened. Nothing was changed so far. The only way to start over is to reset the data.',
  },
  'unlock.wrongPw': { ru: 'неверный пароль', en: 'wrong password' },
  'cf.resetAccount': {
    ru: 'Стереть всё, что этот аккаунт хранит на устройстве: ключи, контакты, переписку и файлы? Вернуть их можно будет только из файла экспорта.',
    en: 'Erase everything this account keeps on this device: keys, contacts, messages and files? Only an export file can bring them back.',
  },
  'ks.unavail': {
    ru: 'Аккаунт привязан к ключу телефона на Android, и эта версия приложения не может им воспользоваться. Обновите приложение. Ваши данные не тронуты.',
    en: 'The account is bound to an Android phone key, and this app version cannot use it. Update the app. Your data is untouched.',
  },
  'panic.checkLost': {
    ru: 'Проверка экстренного пароля удалена с этого устройства: он больше не сработает. Задайте его заново в настройках безопасности.',
    en: 'The emergency password’s check was removed from this device: it no longer works. Set it again in the security settings.',
  },
}
