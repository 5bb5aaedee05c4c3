import type { TextTable } from '../text.ts'

/** The picture code. */
export const pictures: TextTable = {
  'set.emoji': { ru: 'Код из картинок', en: 'Picture code' },
  'set.emoji_hint': {
    ru: 'Открывает Zelna на этом устройстве вместо пароля: восемь картинок в своём порядке. Пароль остаётся.',
    en: 'Opens Zelna on this device instead of the password: eight pictures in an order of your own. The password stays.',
  },
  'set.emoji_on': { ru: 'Включён', en: 'On' },
  'set.emoji_off': { ru: 'Код из картинок выключен', en: 'Picture code is off' },
  'set.emoji_setup': { ru: 'Настроить', en: 'Set up' },
  'set.emoji_remove': { ru: 'Убрать', en: 'Remove' },
  'set.emoji_needpass': { ru: 'Для кода из картинок сначала задайте пароль от Zelna.', en: 'The picture code needs a Zelna password. Set one first.' },
  'set.emoji_remove_confirm': {
    ru: 'Убрать код из картинок? Zelna будет открываться только паролем.',
    en: 'Remove the picture code? Only the password will open Zelna then.',
  },
  'em.gate': { ru: 'Сначала введите пароль от Zelna.', en: 'First enter your Zelna password.' },
  'em.gateRemove': { ru: 'Чтобы убрать код, введите пароль от Zelna.', en: 'To remove the code, enter your Zelna password.' },
  'em.continue': { ru: 'Продолжить', en: 'Continue' },
  'em.pick': {
    ru: 'Выберите 8 картинок и запомните их порядок. Проще всего придумать из них историю.',
    en: 'Choose 8 pictures and remember their order. A story made of them is the easiest to keep.',
  },
  'em.warn': {
    ru: 'Не показывайте выбор никому. На экране блокировки кнопка пароля, а с ней и экстренный пароль, появляется после трёх ошибок.',
    en: 'Let nobody see your choice. On the locked screen the way to the password, and so to the emergency one, appears after three misses.',
  },
  'em.picked': { ru: 'Выбрано {n} из 8', en: '{n} of 8 chosen' },
  'em.cell': { ru: 'Картинка {n}', en: 'Picture {n}' },
  'em.next': { ru: 'Дальше', en: 'Next' },
  'em.train': {
    ru: 'Тренировка {n} из 2. Нажмите свои картинки в том же порядке, теперь они перемешаны.',
    en: 'Practice {n} of 2. Press your pictures in the same order; they are shuffled now.',
  },
  'em.train_ok': { ru: 'Верно! Ещё один раз.', en: 'Right! Once more.' },
  'em.train_done': { ru: 'Готово: теперь Zelna открывают ваши картинки', en: 'Done: your pictures open Zelna from now on' },
  'em.bad': { ru: 'Не те картинки или не тот порядок', en: 'Wrong pictures, or another order' },
  'em.manifestFail': { ru: 'Картинки не загрузились. Проверьте связь.', en: 'The pictures did not load. Check the connection.' },
  'em.title': { ru: 'Нажмите свои картинки', en: 'Press your pictures' },
  'em.wait': { ru: 'Подождите {n} с', en: 'Wait {n} s' },
  'em.lockedNote': { ru: 'Код из картинок закрыт. Введите пароль.', en: 'The picture code is closed. Enter the password.' },
  'em.staleNote': {
    ru: 'Код из картинок больше не подходит к этому аккаунту. Введите пароль и настройте код заново.',
    en: 'The picture code no longer fits this account. Enter the password and set the code up again.',
  },
  'em.ksReenrol': { ru: 'Код из картинок нужно настроить заново', en: 'Emoji sign-in has to be set up again' },
  'em.legacyNotice': {
    ru: 'Ваш код из картинок хранился ненадёжно. Уберите его в настройках безопасности и настройте заново с другими картинками.',
    en: 'Your picture code was not stored safely. Remove it in the security settings, and set it up again with other pictures.',
  },
  'unlock.topass': { ru: 'Ввести пароль', en: 'Enter the password' },
  'ks.lostFirst': {
    ru: 'Ключ телефона, которым защищён аккаунт, не найден. Ваши данные не тронуты. Перезагрузите телефон и попробуйте снова.',
    en: 'The phone key that protects the account was not found. Your data is untouched. Restart the phone and try again.',
  },
}
