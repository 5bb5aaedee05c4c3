import type { TextTable } from '../../base/text.ts'
import { disguise } from '../../base/texts/disguise.ts'

/** The remote for gates. The field `gate.number` and the button `gate.save` are named in `set.disguise.field.gate`. */
export const gate = {
  'gate.title': disguise['set.disguise.gate']!,
  'gate.open': { ru: 'Открыть', en: 'Open' },
  'gate.never': { ru: 'ещё не открывали', en: 'not opened yet' },
  'gate.last': { ru: 'открывали', en: 'opened' },
  'gate.other': { ru: 'Добавить ворота', en: 'Add a gate' },
  'gate.number': { ru: 'Номер', en: 'Number' },
  'gate.name': { ru: 'Название', en: 'Name' },
  'gate.namePh': { ru: 'Двор, парковка, дача…', en: 'Yard, car park, cottage…' },
  'gate.save': { ru: 'Сохранить', en: 'Save' },
  'gate.wrong': { ru: 'Проверьте номер', en: 'Check the number' },
  'gate.drop': { ru: 'Удалить', en: 'Delete' },
  'gate.empty': {
    ru: 'Ворота и шлагбаумы с GSM-модулем открываются звонком. Сохраните их номер, и они откроются одним нажатием.',
    en: 'Gates and barriers with a GSM module open when you call them. Save their number, and one press opens them.',
  },
} satisfies TextTable
