import type { TextTable } from '../text.ts'

/** Files on their way, and what became of them. */
export const files: TextTable = {
  'sys.fileTooBig': { ru: 'Файл слишком большой: не больше {mb} МБ', en: 'This file is too large: {mb} MB at most' },
  'sys.fileTooBigInline': {
    ru: 'Файл слишком большой: у этого собеседника старая версия Zelna, она принимает не больше {mb} МБ',
    en: 'This file is too large: this contact has an old version of Zelna, which takes {mb} MB at most',
  },
  'sys.fileTooBigDisappearing': {
    ru: 'Файл слишком большой: исчезающий файл может занимать не больше {mb} МБ',
    en: 'This file is too large: one that disappears can have {mb} MB at most',
  },
  'sys.fileIncomplete': { ru: 'Файл «{name}» пришёл не целиком. Попросите отправить его снова', en: '“{name}” did not arrive in full. Ask for it to be sent again' },
  'sys.fileNoLink': { ru: 'Нет связи. Файл не отправлен', en: 'No connection. The file was not sent' },
  'sys.fileNoRoom': {
    ru: 'На устройстве нет места. Файл не отправлен: освободите место и приложите его снова',
    en: 'This device is full. The file was not sent: make room and attach it again',
  },
  'sys.fileNotCleaned': { ru: 'Файл не подготовлен к отправке. Проверьте связь', en: 'The file was not made ready to send. Check your connection' },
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

  'file.attach': { ru: 'Прикрепить файл', en: 'Attach a file' },
  'file.sending': { ru: 'Отправляется: {pct} %', en: 'Sending: {pct}%' },
  'file.reconnecting': { ru: 'Ждёт связи с серверами', en: 'Waiting for a server' },
  'file.waitsSession': { ru: 'Уйдёт, когда собеседник выйдет в сеть', en: 'Goes once the other person is online' },
  'file.waitsTurn': { ru: 'Ждёт очереди за другими файлами', en: 'Waits for the files before it' },
  'file.waitsRoom': { ru: 'На устройстве нет места. Освободите его, и отправка продолжится', en: 'This device is full. Make room, and it goes on' },
  'file.downloading': { ru: 'Загружается: {pct} %', en: 'Downloading: {pct}%' },
  'file.dlBtn': { ru: 'Скачать', en: 'Download' },
  'file.loadImg': { ru: 'Показать фото', en: 'Show the photo' },
  'file.open': { ru: 'Открыть фото', en: 'Open the photo' },
  'lb.reset': { ru: 'Исходный размер', en: 'Original size' },
  'lb.share': { ru: 'Поделиться', en: 'Share' },
  'lb.prev': { ru: 'Предыдущее', en: 'Previous' },
  'lb.next': { ru: 'Следующее', en: 'Next' },
  'lb.noLoad': { ru: 'Нет сети. Просмотр откроется, когда она вернётся', en: 'No network. The viewer opens once it is back' },
  'file.imgUnavailable': { ru: 'Фото недоступно', en: 'This photo is unavailable' },
  'file.fileRetry': { ru: 'файл недоступен — нажмите, чтобы повторить', en: 'file unavailable — tap to retry' },
  'file.noRoom': { ru: 'Нет места на устройстве. Освободите его и нажмите «Скачать»', en: 'This device is full. Make room, then press Download' },
  'file.stranger': { ru: 'Добавьте отправителя, чтобы скачать', en: 'Add the sender to download it' },
  'file.retryGone': { ru: 'Этого файла больше нет на устройстве: прикрепите его заново', en: 'This file is no longer on the device: attach it again' },
  'file2.gone': { ru: 'Срок хранения истёк. Попросите отправить снова', en: 'No longer kept. Ask for it to be sent again' },
  'file2.damaged': { ru: 'Пришёл повреждённым. Скачайте снова', en: 'Arrived damaged. Download it again' },
  'file2.partial': { ru: 'Получено {got} из {n} частей. Продолжится само', en: '{got} of {n} parts are here. It goes on by itself' },
  'files.title': { ru: 'Файлы', en: 'Files' },
  'files.none': { ru: 'Файлов пока нет', en: 'No files yet' },
  'files.sent': { ru: 'Файл от вас', en: 'A file that you sent' },
  'files.gone': { ru: 'Этого файла больше нет на устройстве', en: 'This file is no longer on the device' },
}
