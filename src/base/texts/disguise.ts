import type { TextTable } from '../text.ts'

/** The disguise: a small app on the home screen that hides the way to Zelna. */
export const disguise: TextTable = {
  'set.disguise': { ru: 'Маскировка', en: 'Disguise' },
  'set.disguise.hint': {
    ru: 'На домашнем экране стоит безобидное приложение, а Zelna открывается кодом из него. Спасает от беглого взгляда, не от экспертизы.',
    en: 'A harmless app stands on the home screen, and a code typed there opens Zelna. It helps against a quick look, not against an examination.',
  },
  'set.disguise.off': { ru: 'Выключена', en: 'Off' },
  'set.disguise.gate': { ru: 'Пульт доступа', en: 'Gate remote' },
  'set.disguise.bp': { ru: 'Дневник давления', en: 'Blood pressure diary' },
  'set.disguise.cycle': { ru: 'Женский календарь', en: 'Cycle calendar' },
  'set.disguise.code': { ru: 'Код раскрытия', en: 'Reveal code' },
  'set.disguise.codehint': {
    ru: 'Только цифры, не меньше четырёх. Это не пароль: его Zelna спросит как обычно.',
    en: 'Digits only, at least four. This is not the password: Zelna asks for that as usual.',
  },
  'set.disguise.install': { ru: 'Открыть страницу установки', en: 'Open the installation page' },
  'set.disguise.needpw': { ru: 'Маскировке нужен пароль от Zelna.', en: 'The disguise needs a Zelna password.' },
  'set.disguise.needcode': { ru: 'Сначала сохраните код: не меньше четырёх цифр', en: 'First save a code: at least four digits' },
  'set.disguise.field.gate': {
    ru: 'Код вводят в поле «Номер» и нажимают «Сохранить»',
    en: 'Type the code into the field “Number” and press “Save”',
  },
  'set.disguise.field.bp': {
    ru: 'Код вводят в поле «Верхнее» и нажимают «Записать»',
    en: 'Type the code into the field “Upper” and press “Save”',
  },
  'set.disguise.field.cycle': {
    ru: 'Код вводят в поле «Длина цикла» и нажимают «Сохранить»',
    en: 'Type the code into the field “Cycle length” and press “Save”',
  },
  'set.disguise.saved': { ru: 'Код сохранён', en: 'The code is saved' },
  'set.disguise.firstrun': {
    ru: 'Сохраните код, откройте страницу установки и добавьте её на домашний экран',
    en: 'Save a code, open the installation page and add it to the home screen',
  },
}
