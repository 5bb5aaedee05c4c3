import type { TextTable } from '../text.ts'

/** Files on their way, and what became of them. */
export const files: TextTable = {
  'sys.fileTooBig': { ru: 'Файл слишком большой: не больше {mb} МБ', en: 'This file is too large: {mb} MB at most' },
  'sys.fileNoLink': { ru: 'Нет связи. Файл не отправлен', en: 'No connection. The file was not sent' },
  'sys.fileNoRoom': {
    ru: 'На устройстве нет места. Файл не отправлен: освободите место и приложите его снова',
    en: 'This device is full. The file was not sent: make room and attach it again',
  },
  'sys.fileUnreadable': { ru: 'Файл не читается. Он не отправлен', en: 'The file could not be read. It was not sent' },
  'sys.fileNotSentLocal': {
    ru: 'Файл не удалось сохранить на устройстве. Он не отправлен',
    en: 'The file could not be stored on this device. It was not sent',
  },
  'sys.fileKeptRetry': {
    ru: 'Пока не отправлено: на устройстве не хватает места. Попробуйте ещё раз',
    en: 'Not sent yet: this device has too little room. Try again',
  },
  'sys.fileSendFail': { ru: 'Файл не отправлен', en: 'The file was not sent' },
  'sys.fileRecvSaveFail': {
    ru: 'На устройстве нет места для полученного файла. Освободите место и нажмите на него',
    en: 'This device has no room for a file you received. Make room and press it',
  },
  'file2.oldPeer': {
    ru: 'Вам отправили файл из старой версии Zelna. Попросите обновить её и отправить снова',
    en: 'A file was sent to you from an old version of Zelna. Ask them to update it and send again',
  },
}
