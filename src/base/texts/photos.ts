import type { TextTable } from '../text.ts'

/** The photo editor, and the way to it. */
export const photos: TextTable = {
  'pe.dropConfirm': {
    ru: {
      one: 'Отправить {n} файл сразу?', few: 'Отправить {n} файла сразу?', many: 'Отправить {n} файлов сразу?', other: 'Отправить {n} файла сразу?',
    },
    en: { one: 'Send {n} file right away?', other: 'Send {n} files right away?' },
  },
  'pe.notLoaded': { ru: 'Редактор фото не загрузился. Проверьте связь', en: 'The photo editor did not load. Check your connection' },
  'pe.title': { ru: 'Редактор фото', en: 'Photo editor' },
  'pe.loading': { ru: 'Открываю фото…', en: 'Opening the photo…' },
  'pe.undo': { ru: 'Отменить', en: 'Undo' },
  'pe.redo': { ru: 'Повторить', en: 'Redo' },
  'pe.more': { ru: 'Ещё', en: 'More' },

  'pe.tools': { ru: 'Инструменты', en: 'Tools' },
  'pe.tool.crop': { ru: 'Кадр', en: 'Crop' },
  'pe.tool.draw': { ru: 'Рисовать', en: 'Draw' },
  'pe.tool.mask': { ru: 'Замазать', en: 'Hide' },
  'pe.tool.text': { ru: 'Текст', en: 'Text' },
  'pe.crop.rotate': { ru: 'Повернуть на 90°', en: 'Turn by 90°' },
  'pe.crop.reset': { ru: 'Сбросить кадр', en: 'Whole photo' },
  'pe.draw.brush': { ru: 'Кисть', en: 'Brush' },
  'pe.draw.marker': { ru: 'Маркер', en: 'Marker' },
  'pe.draw.arrow': { ru: 'Стрелка', en: 'Arrow' },
  'pe.mask.pixel': { ru: 'Пикселизация', en: 'Pixelate' },
  'pe.mask.fill': { ru: 'Заливка', en: 'Black out' },
  'pe.width': { ru: 'Толщина', en: 'Width' },
  'pe.width.thin': { ru: 'Тонкая линия', en: 'Thin line' },
  'pe.width.thick': { ru: 'Толстая линия', en: 'Thick line' },
  'pe.color': { ru: 'Цвет', en: 'Colour' },
  'pe.color.white': { ru: 'Белый', en: 'White' },
  'pe.color.black': { ru: 'Чёрный', en: 'Black' },
  'pe.color.red': { ru: 'Красный', en: 'Red' },
  'pe.color.yellow': { ru: 'Жёлтый', en: 'Yellow' },
  'pe.color.green': { ru: 'Зелёный', en: 'Green' },
  'pe.color.blue': { ru: 'Синий', en: 'Blue' },
  'pe.text.ph': { ru: 'Текст…', en: 'Text…' },
  'pe.text.delete': { ru: 'Удалить текст', en: 'Delete the text' },

  'pe.caption.ph': { ru: 'Подпись…', en: 'Caption…' },
  'pe.caption.to': { ru: 'Подпись для «{name}»', en: 'Caption for “{name}”' },
  'pe.q.label': { ru: 'Качество', en: 'Quality' },
  'pe.q.sdAria': { ru: 'Стандартное качество — до 1280 px', en: 'Standard quality: up to 1280 px' },
  'pe.q.hdAria': { ru: 'Высокое качество — до 2560 px', en: 'High quality: up to 2560 px' },
  'pe.sendN': {
    ru: { one: 'Отправить {n} фото', few: 'Отправить {n} фото', many: 'Отправить {n} фото', other: 'Отправить {n} фото' },
    en: { one: 'Send {n} photo', other: 'Send {n} photos' },
  },
  'pe.preparing': { ru: 'Готовлю фото {i} из {n}', en: 'Preparing photo {i} of {n}' },

  'pe.stripLabel': { ru: 'Выбранные фото', en: 'Chosen photos' },
  'pe.photoN': { ru: 'Фото {i}', en: 'Photo {i}' },
  'pe.edited': { ru: 'изменено', en: 'edited' },
  'pe.removePhoto': { ru: 'Убрать фото {i}', en: 'Remove photo {i}' },

  'pe.sheet.add': { ru: 'Добавить фото', en: 'Add photos' },
  'pe.sheet.remove': { ru: 'Убрать это фото', en: 'Remove this photo' },
  'pe.sheet.asFile': { ru: 'Отправить оригинал (файлом)', en: 'Send the original (as a file)' },
  'pe.sheet.asFileNote': {
    ru: 'Без сжатия и правок; метаданные (EXIF, GPS) всё равно удаляются',
    en: 'Neither compressed nor edited; its hidden data (EXIF, GPS) is removed all the same',
  },
  'pe.sheet.asFileDirty': { ru: 'Фото с правками файлом не отправить', en: 'Edited photos can’t go as files' },
  'pe.sheet.asFileMixed': {
    ru: 'Оригиналами уйдут {n} из {m}, остальные — в высоком качестве',
    en: '{n} of {m} go as originals, the others in high quality',
  },
  'pe.discard.title': { ru: 'Отменить изменения?', en: 'Discard the changes?' },
  'pe.discard.body': { ru: 'Правки и подпись не сохранятся.', en: 'Neither edits nor caption will be kept.' },
  'pe.discard.yes': { ru: 'Отменить изменения', en: 'Discard' },
  'pe.discard.no': { ru: 'Продолжить', en: 'Go on editing' },

  'pe.keys': {
    ru: 'Стрелки кладут линию и двигают её, с Alt — тянут за конец. Enter оставляет её, Delete убирает',
    en: 'Arrows lay a stroke and move it, with Alt they pull its end. Enter keeps it, Delete drops it',
  },
  'pe.spoilt': {
    ru: 'Защита браузера от слежки портит обработанные фото, поэтому они не уйдут. Разрешите этой странице читать изображения (canvas) и откройте её заново.',
    en: 'Your browser’s anti-tracking spoils edited photos, so they can’t be sent. Allow this page to read images (canvas), then open it again.',
  },
  'pe.drop': { ru: 'Отпустите, чтобы добавить фото', en: 'Drop to add photos' },
  'pe.notImage': { ru: 'Сюда можно добавить только фото', en: 'Only photos can be added here' },
  'pe.limit': { ru: 'Не больше 10 фото за раз', en: '10 photos at most at a time' },
  'pe.animNotice': { ru: 'Это анимация: уйдёт только первый кадр', en: 'This one moves: only its first frame is sent' },

  'pe.tooBig': { ru: '«{name}»: фото слишком большое', en: '“{name}” is too large' },
  'pe.undecodable': { ru: '«{name}»: фото не открывается', en: '“{name}” can’t be opened' },
  'pe.heicHint': { ru: 'этот браузер не читает такой формат', en: 'this browser doesn’t read this format' },
  'pe.bakeFail': { ru: 'Фото {i} не удалось подготовить. Ничего не отправлено', en: 'Photo {i} could not be prepared. Nothing was sent' },
  'pe.verifyFail': {
    ru: 'Не удалось убедиться, что в фото нет скрытых данных. Ничего не отправлено',
    en: 'The photo could not be proven free of hidden data. Nothing was sent',
  },
  'pe.targetGone': { ru: 'Этого чата больше нет', en: 'This chat is gone' },
}
