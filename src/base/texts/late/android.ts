import type { TextTable } from '../../text.ts'

/** What only a phone's shell says: its key store, and accounts that were set aside. */
export const android: TextTable = {
  'sec.device_pw_hint_ks': {
    ru: 'Шифрует все данные и действует только на этом телефоне. Не короче 10 символов, с заглавной буквой, цифрой и особым символом. Восстановить его нельзя.',
    en: 'Encrypts all data and works only on this phone. At least 10 characters, with an uppercase letter, a digit and a special character. Cannot be recovered.',
  },
  'ks.busy': {
    ru: 'Хранилище ключей Android не отвечает. Ваши данные не тронуты. Перезапустите телефон и попробуйте ещё раз.',
    en: 'The Android key store is not responding. Your data is untouched. Restart the phone and try again.',
  },
  'ks.busyLong': {
    ru: 'Хранилище ключей Android не отвечает и после перезапуска. Ваши данные не тронуты. Можно дождаться обновления системы или восстановить аккаунт из файла экспорта — текущие данные будут отложены, а не удалены.',
    en: 'The Android key store still does not respond after a restart. Your data is untouched. You can wait for a system update or restore the account from an export file — the current data will be set aside, not deleted.',
  },
  'ks.lost': {
    ru: 'Ключ телефона, который защищает аккаунт, утрачен (сброс системы, обновление прошивки, очистка данных). Пароль здесь не поможет. Аккаунт можно восстановить только из файла экспорта.',
    en: 'The phone key that protects the account is lost (system reset, firmware update, data cleared). The password cannot help here. The account can be restored only from an export file.',
  },
  'ks.devLockGone': {
    ru: 'С телефона сняли блокировку экрана, и система удалила ключ, который защищал аккаунт. Восстановить аккаунт можно только из файла экспорта.',
    en: 'The phone’s screen lock was removed, and the system deleted the key that protected the account. The account can be restored only from an export file.',
  },
  'ks.retry': { ru: 'Повторить', en: 'Retry' },
  'ks.restore': { ru: 'Восстановить из файла экспорта', en: 'Restore from an export file' },
  'ks.delete': { ru: 'Удалить данные с этого телефона', en: 'Delete the data from this phone' },
  'ks.deleteConfirm': {
    ru: 'Удалить с этого телефона аккаунт и все отложенные данные? Вернуть их нельзя — только импортом файла экспорта.',
    en: 'Delete the account and all set-aside data from this phone? They cannot be brought back — only by importing an export file.',
  },
  'ks.restoreConfirm': {
    ru: 'Текущие данные аккаунта будут отложены, а не удалены: если ключ телефона найдётся, их можно вернуть в Настройки → Безопасность. Дальше — импорт файла экспорта. Продолжить?',
    en: 'The current account data will be set aside, not deleted: if the phone key turns up, it can be brought back in Settings → Security. Next comes the export-file import. Continue?',
  },
  'ks.unqConfirm': {
    ru: 'Вернуть прежний аккаунт? Нынешний аккаунт на этом телефоне будет отложен (не удалён), и его можно будет вернуть так же.',
    en: 'Bring back the previous account? The current account on this phone will be set aside (not deleted) and can be brought back the same way.',
  },
  'ks.unqRow': { ru: 'На этом телефоне отложен прежний аккаунт.', en: 'A previous account is set aside on this phone.' },
  'ks.unq': { ru: 'Вернуть', en: 'Bring back' },
  'ks.qFail': { ru: 'Не удалось отложить данные. Ничего не изменилось.', en: 'Could not set the data aside. Nothing was changed.' },
  'ks.notice': {
    ru: 'Пароль действует только на этом телефоне: скопированные с него данные без телефона не открыть. Если телефон сбросят или очистят данные приложения, аккаунт вернётся только из резервной копии. Сделайте её и храните отдельно от телефона.',
    en: 'Your password works only on this phone — data copied off it cannot be opened without the phone. If the phone is reset or the app data is cleared, the account can only come back from a backup. Make one and keep it apart from the phone.',
  },
  'ks.later': { ru: 'Позже', en: 'Later' },
  'ks.bind': { ru: 'Понятно, привязать', en: 'Got it, bind' },
  'ks.ok': { ru: 'Понятно', en: 'Got it' },
  'ks.bound': { ru: 'Аккаунт привязан к этому телефону', en: 'The account is bound to this phone' },
  'ks.fallback': {
    ru: 'Ключ телефона сейчас недоступен: пароль задан без привязки к телефону. Привязку предложим при следующем входе.',
    en: 'The phone’s key is unavailable right now: the password was set without binding to the phone. Binding will be offered at the next sign-in.',
  },
}
