import type { TextTable } from '../../base/text.ts'
import { disguise } from '../../base/texts/disguise.ts'

/** The diary of blood pressure. The field `bp.upper` and the button `bp.add` are named in `set.disguise.field.bp`. */
export const bp = {
  'bp.title': disguise['set.disguise.bp']!,
  'bp.upper': { ru: 'Верхнее', en: 'Upper' },
  'bp.lower': { ru: 'Нижнее', en: 'Lower' },
  'bp.pulse': { ru: 'Пульс', en: 'Pulse' },
  'bp.add': { ru: 'Записать', en: 'Save' },
  'bp.wrong': { ru: 'Проверьте значения', en: 'Check the values' },
  'bp.week': { ru: 'В среднем за 7 дней', en: 'Average of 7 days' },
  'bp.empty': {
    ru: 'Здесь появятся ваши измерения. Измеряйте утром и вечером, сидя, после пяти минут покоя.',
    en: 'Your readings will appear here. Measure in the morning and the evening, seated, after five minutes of rest.',
  },
  'bp.drop': { ru: 'Удалить измерение', en: 'Delete the reading' },
  'bp.chart': { ru: 'График последних измерений', en: 'Chart of the latest readings' },
  'bp.normal': { ru: 'норма', en: 'normal' },
  'bp.raised': { ru: 'повышено', en: 'raised' },
  'bp.high': { ru: 'высокое', en: 'high' },
  'bp.low': { ru: 'низкое', en: 'low' },
} satisfies TextTable
