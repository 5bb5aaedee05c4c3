import type { TextTable } from '../../base/text.ts'
import { dates } from '../../base/texts/dates.ts'

/** What every disguise says. */
export const frame = {
  'disp.full': { ru: 'Не удалось сохранить: на устройстве нет места', en: 'Could not save: the device is full' },
  'disp.drop': { ru: 'Удалить?', en: 'Delete?' },
  'date.months': dates['date.months']!,
  'date.monthsShort': dates['date.monthsShort']!,
  'date.weekdays': dates['date.weekdays']!,
  'date.weekdaysShort': dates['date.weekdaysShort']!,
} satisfies TextTable
