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
  'unlock.noMemory': {
    ru: 'Устройству не хватило памяти. Ваши данные не тронуты. Закройте другие вкладки и приложения и попробуйте снова.',
    en: 'The device has too little free memory. Your data is untouched. Close other tabs and apps, and try again.',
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
    ru: 'Экстренный пароль на этом устройстве не действует: он не переезжает вместе с аккаунтом или был здесь удалён. Задайте его заново в настройках безопасности.',
    en: 'The emergency password does not work on this device: it does not move with the account, or was removed here. Set it again in the security settings.',
  },

  // Setting both passwords
  'sec.title': { ru: 'Пароли', en: 'Passwords' },
  'sec.device_pw': { ru: 'Ваш пароль от Zelna', en: 'Your Zelna password' },
  'sec.device_pw_hint': {
    ru: 'Шифрует все данные на этом устройстве. Не короче 8 символов, с заглавной буквой, цифрой и особым символом. Восстановить его нельзя.',
    en: 'Encrypts all data on this device. At least 8 characters, with an uppercase letter, a digit and a special character. Cannot be recovered.',
  },
  'sec.emergency_pw': { ru: 'Пароль, который стирает всё', en: 'Password that erases everything' },
  'sec.emergency_pw_hint': {
    ru: 'Если вас заставляют открыть Zelna, введите этот пароль вместо обычного: аккаунт сотрётся, и останется чистое приложение. Это не запасной ключ.',
    en: 'If somebody forces you to open Zelna, enter this password instead of the usual one: the account is erased, and an unused app remains. It is no spare key.',
  },
  'sec.state_unset': { ru: 'Не задан', en: 'Not set' },
  'sec.state_set': { ru: 'Задан', en: 'Set' },
  'sec.main_change': { ru: 'Изменить', en: 'Change' },
  'sec.panic_change': { ru: 'Изменить', en: 'Change' },
  'sec.panic_set': { ru: 'Задать', en: 'Set' },
  'sec.cur_pw': { ru: 'Ваш нынешний пароль от Zelna', en: 'Your current Zelna password' },
  'sec.cur_pw_hint': {
    ru: 'Чтобы пароли не сменил кто-то другой, пока приложение открыто.',
    en: 'So that nobody else changes the passwords while the app is open.',
  },
  'sec.new_pw': { ru: 'Новый пароль от Zelna', en: 'New Zelna password' },
  'sec.checking': { ru: 'Секунду…', en: 'Wait…' },
  'sec.main_changed': { ru: 'Пароль изменён', en: 'Password changed' },
  'sec.main_set': { ru: 'Пароль задан', en: 'Password set' },
  'ss.enterCur': { ru: 'введите текущий пароль', en: 'enter the current password' },
  'ss.wrongCur': { ru: 'текущий пароль неверен', en: 'the current password is wrong' },
  'ss.enterDevPw': { ru: 'введите пароль', en: 'enter the password' },
  'ss.devPwMismatch': { ru: 'пароли не совпадают', en: 'passwords don’t match' },
  'ss.sameAsCur': { ru: 'новый пароль совпадает с текущим', en: 'the new password equals the current one' },
  'ss.sameAsPanic': { ru: 'этот пароль уже задан как экстренный', en: 'this is already your emergency password' },
  'ss.enterEmergPw': { ru: 'введите экстренный пароль', en: 'enter the emergency password' },
  'ss.pwMismatch': { ru: 'пароли не совпадают', en: 'passwords don’t match' },
  'ss.tooAlike': {
    ru: 'слишком похож на пароль от Zelna: опечатка стёрла бы аккаунт', en: 'too much like your Zelna password: a slip would erase the account',
  },
  'ss.panicStays': {
    ru: 'Экстренный пароль остаётся прежним. Новый не должен быть на него похож: опечатка стёрла бы аккаунт.',
    en: 'Your emergency password stays as it is. The new one must not look like it: a slip would erase the account.',
  },
  'ss.skipPanic': { ru: 'Пропустить', en: 'Skip' },
  'back.setPwFail': { ru: 'Не удалось задать пароль', en: 'Couldn’t set the password' },
  'panic.setNow': { ru: 'Сейчас задан — новый его заменит.', en: 'Currently set — a new one will replace it.' },
  'panic.notSet': { ru: 'Пока не задан.', en: 'Not set yet.' },
  'ks.busyShort': {
    ru: 'Хранилище ключей Android не отвечает — попробуйте позже',
    en: 'The Android key store is not responding — try later',
  },

  // The security settings
  'set.passwords': { ru: 'Пароли', en: 'Passwords' },
  'set.passwords_spoken': {
    ru: 'Программа экранного доступа произносит каждую букву пароля: вводите его в наушниках.',
    en: 'A screen reader speaks each letter of a password: type it with headphones on.',
  },
  'set.passwords_hint': {
    ru: 'Без пароля переписку на этом устройстве откроет каждый, кто им воспользуется.',
    en: 'Without a password, everybody who uses this device can open your messages.',
  },
  'set.set_password': { ru: 'Задать пароль', en: 'Set a password' },
  'set.change_passwords': { ru: 'Изменить пароли', en: 'Change passwords' },
  'set.autolock': { ru: 'Автоблокировка', en: 'Auto-lock' },
  'set.autolock_hint': {
    ru: 'Пока вы не пользуетесь приложением, Zelna запирается, и пароль спрашивается снова.',
    en: 'While you are not using the app, Zelna locks itself, and the password is asked again.',
  },
  'set.autolock.needpw': { ru: 'Автоблокировке нужен пароль.', en: 'Auto-lock needs a password.' },
  'set.autolock.off': { ru: 'Выключена', en: 'Off' },
  'set.autolock.hide': { ru: 'Сразу при сворачивании', en: 'As soon as it is hidden' },
  'set.autolock.1m': { ru: 'Через 1 минуту', en: 'After 1 minute' },
  'set.autolock.5m': { ru: 'Через 5 минут', en: 'After 5 minutes' },
  'set.autolock.15m': { ru: 'Через 15 минут', en: 'After 15 minutes' },
  'set.autolock.30m': { ru: 'Через 30 минут', en: 'After 30 minutes' },
  'set.autolock.1h': { ru: 'Через 1 час', en: 'After 1 hour' },
  'set.remember': { ru: 'Вход без пароля', en: 'Open without the password' },
  'set.remember_hint': {
    ru: 'После перезагрузки страницы пароль не спрашивается, после блокировки — спрашивается. Защита слабее: войдёт каждый, кто откроет этот браузер.',
    en: 'A reload does not ask for the password, a lock does. Weaker protection: everybody who opens this browser gets in.',
  },
  'set.remember_needpw': { ru: 'Для входа без пароля сначала задайте пароль от Zelna.', en: 'Set a Zelna password first.' },
  'set.remember_needlock': {
    ru: 'Вход без пароля работает только с автоблокировкой.',
    en: 'Opening without the password needs auto-lock.',
  },
}
