import type { TextTable } from '../text.ts'

/** On the way to the photo editor, which brings its own. */
export const photos: TextTable = {
  'pe.dropConfirm': {
    ru: {
      one: 'Отправить {n} файл сразу?', few: 'Отправить {n} файла сразу?', many: 'Отправить {n} файлов сразу?', other: 'Отправить {n} файла сразу?',
    },
    en: { one: 'Send {n} file right away?', other: 'Send {n} files right away?' },
  },
  'pe.notLoaded': { ru: 'Редактор фото не загрузился. Проверьте связь', en: 'The photo editor did not load. Check your connection' },
}
