import type { TextTable } from '../text.ts'

/** What the page says while it starts, and when it cannot. */
export const boot: TextTable = {
  'meta.description': {
    ru: 'Zelna — защищённый мессенджер со сквозным шифрованием.',
    en: 'Zelna — a secure messenger with end-to-end encryption.',
  },
  'boot.connectingTitle': { ru: 'ZELNA — подключение', en: 'ZELNA — connecting' },
  'boot.loading': { ru: 'Загрузка Zelna…', en: 'Loading Zelna…' },
  'boot.failTitle': { ru: 'Не удалось запустить Zelna', en: 'Couldn’t start Zelna' },
  'boot.failBody': {
    ru: 'Проверьте соединение и перезагрузите страницу.',
    en: 'Check your connection and reload the page.',
  },
  'boot.old': {
    ru: 'Этот браузер слишком старый для Zelna. Обновите его или откройте Zelna в другом. На iPhone нужна iOS 16.4 или новее.',
    en: 'This browser is too old for Zelna. Update it, or open Zelna in another one. An iPhone needs iOS 16.4 or newer.',
  },
  'boot.forbidden': {
    ru: 'Браузер запрещает то, без чего Zelna не работает: хранить данные или выполнять WebAssembly. Разрешите это для этой страницы в его настройках.',
    en: 'This browser forbids what Zelna cannot work without: storing data, or running WebAssembly. Allow it for this page in the browser’s settings.',
  },
  'boot.reload': { ru: 'Перезагрузить', en: 'Reload' },
  'boot.vaultIo': {
    ru: 'Хранилище аккаунта сейчас недоступно — ваши данные не тронуты. Перезапустите приложение.',
    en: 'The account storage is unavailable right now — your data is untouched. Restart the app.',
  },
  'boot.storeUnavail': {
    ru: 'Браузер не даёт открыть хранилище этого устройства. Ваши данные не тронуты: закройте эту вкладку и откройте Zelna снова.',
    en: 'The browser does not open this device’s storage. Your data is untouched: close this tab and open Zelna again.',
  },
  'boot.full': {
    ru: 'На устройстве совсем не осталось места. Ваши данные не тронуты: освободите немного места и откройте Zelna снова.',
    en: 'This device has no room left at all. Your data is untouched: free up a little space, then open Zelna again.',
  },
  'boot.decryptFail': {
    ru: 'Не удалось расшифровать аккаунт на этом устройстве. Сбросить его и создать новый? Ключи и переписка будут потеряны навсегда.',
    en: 'Couldn’t decrypt the local account on this device. Reset and create a new one? Keys and history will be lost permanently.',
  },
  'boot.loadFail': {
    ru: 'Эта версия Zelna не может прочитать ваш аккаунт. Возможно, поможет обновление: пока ничего не изменено. Удалить аккаунт и создать новый? Ключи и переписка будут потеряны навсегда.',
    en: 'This version of Zelna cannot read your account. An update may help: nothing was changed so far. Delete the account and create a new one? Keys and history will be lost permanently.',
  },
  'boot.reset': { ru: 'Удалить и начать заново', en: 'Delete and start over' },
}
