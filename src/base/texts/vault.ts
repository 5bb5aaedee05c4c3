import type { TextTable } from '../text.ts'

/** A full store, the read-only tab, and the rules for new passwords. */
export const vault: TextTable = {
  'status.quotaTrim': {
    ru: '⚠ хранилище заполнено — старая история убрана',
    en: '⚠ storage full — old history trimmed',
  },
  'status.diskFull': {
    ru: '⚠ на устройстве нет места — новое не сохраняется, отправка стоит',
    en: '⚠ the device is full — nothing new is saved or sent',
  },
  'status.unsaved': {
    ru: '⚠ новое не сохраняется, отправка стоит',
    en: '⚠ nothing new is being saved or sent',
  },
  'status.quotaStop': {
    ru: '⚠ хранилище переполнено — отправка приостановлена',
    en: '⚠ storage overflow — sending paused',
  },
  'tab.readonly': {
    ru: 'Эта вкладка открыта второй — только чтение: отправка работает из активной вкладки.',
    en: 'This tab was opened second and is read-only: send from the active tab.',
  },
  'ss.pwMin8': { ru: 'не короче 8 символов', en: 'at least 8 characters' },
  'ss.pwMin10': { ru: 'не короче 10 символов', en: 'at least 10 characters' },
  'ss.pwUpper': { ru: 'нужна хотя бы одна заглавная буква', en: 'need at least one uppercase letter' },
  'ss.pwDigit': { ru: 'нужна хотя бы одна цифра', en: 'need at least one digit' },
  'ss.pwSpecial': { ru: 'нужен хотя бы один особый символ', en: 'need at least one special character' },
}
