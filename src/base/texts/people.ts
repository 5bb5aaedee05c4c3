import type { TextTable } from '../text.ts'

/** Times in words, and why a pasted text is no address. */
export const people: TextTable = {
  'time.now': { ru: 'только что', en: 'just now' },
  'time.min': { ru: '{n} мин', en: '{n} min' },
  'time.hour': { ru: '{n} ч', en: '{n} h' },
  'time.day': { ru: '{n} дн', en: '{n} d' },
  'time.yesterday': { ru: 'вчера', en: 'yesterday' },
  'date.today': { ru: 'Сегодня', en: 'Today' },
  'date.yesterday': { ru: 'Вчера', en: 'Yesterday' },
  'addr.damaged': { ru: 'Адрес повреждён — скопируйте его ещё раз целиком', en: 'The address is damaged — copy the whole address again' },
  'addr.newer': { ru: 'Это адрес более новой Zelna — обновите приложение', en: 'This address comes from a newer Zelna — update the app' },
  'addr.invalid': { ru: 'неверный адрес', en: 'invalid address' },
  'name.latinOnly': {
    ru: 'В именах Zelna — только латинские буквы, цифры и дефис', en: 'Zelna names use only Latin letters, digits and hyphens',
  },
  'name.unavailable': {
    ru: 'Имена Zelna пока не работают — «{name}» не открыть. Попросите адрес.',
    en: 'Zelna names don\'t work yet — “{name}” can\'t be opened. Ask for the address.',
  },
}
