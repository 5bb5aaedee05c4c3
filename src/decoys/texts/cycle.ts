import type { TextTable } from '../../base/text.ts'
import { disguise } from '../../base/texts/disguise.ts'

/** The calendar of cycles. The field `cycle.length` and the button `cycle.save` are named in `set.disguise.field.cycle`. */
export const cycle = {
  'cycle.title': disguise['set.disguise.cycle']!,
  'cycle.hint': { ru: 'Отмечайте дни месячных нажатием', en: 'Press the days of your period' },
  'cycle.day': { ru: 'день цикла', en: 'day of the cycle' },
  'cycle.next': { ru: 'Следующие месячные', en: 'Next period' },
  'cycle.length': { ru: 'Длина цикла', en: 'Cycle length' },
  'cycle.save': { ru: 'Сохранить', en: 'Save' },
  'cycle.wrong': { ru: 'Обычно от 15 до 60 дней', en: 'Commonly 15 to 60 days' },
  'cycle.saved': { ru: 'Сохранено', en: 'Saved' },
  'cycle.before': { ru: 'Предыдущий месяц', en: 'Previous month' },
  'cycle.after': { ru: 'Следующий месяц', en: 'Next month' },
  'cycle.period': { ru: 'месячные', en: 'period' },
  'cycle.due': { ru: 'прогноз', en: 'forecast' },
  'cycle.fertile': { ru: 'возможна беременность', en: 'fertile days' },
} satisfies TextTable
