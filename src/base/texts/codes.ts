import type { TextTable } from '../text.ts'

/** What passes from a screen to a camera. */
export const codes: TextTable = {
  // A friend's code
  'scan.hint': { ru: 'Наведите камеру на QR-код собеседника.', en: 'Point the camera at your friend’s QR code.' },
  'scan.searching': { ru: 'Ищем код…', en: 'Looking for a code…' },
  'scan.open_file': { ru: 'Открыть файл', en: 'Open a file' },
  'scan.decoderFail': {
    ru: 'Чтение кодов не загрузилось. Проверьте сеть и попробуйте ещё раз.', en: 'The code reader didn’t load. Check the network and try again.',
  },
  'zcc.relaysTitle': { ru: 'Серверы контакта', en: 'Contact’s relays' },
  'zcc.addRelay': { ru: 'Добавить', en: 'Add' },
  'zcc.expired': { ru: 'Срок кода истёк — попросите показать его заново', en: 'Code expired — ask to show it again' },
  'zcc.badCode': { ru: 'Код повреждён или подпись неверна', en: 'Code damaged or signature invalid' },

  // Streams of codes
  'ox.code': { ru: 'QR-код, который меняется', en: 'A QR code that keeps changing' },
  'ox.importHint': { ru: 'Наведите камеру на QR-код на другом устройстве.', en: 'Point the camera at the QR code on the other device.' },
  'ox.from_file': { ru: 'Из файла / скриншота', en: 'From file / screenshot' },
  'ox.assembling': { ru: 'Собираем… {p}%', en: 'Assembling… {p}%' },
  'ox.cameraUnavail': {
    ru: 'Камера недоступна — выберите фото или скриншот QR-кода', en: 'Camera unavailable — pick a photo/screenshot of the QR frame',
  },
  'ox.partialFrame': {
    ru: 'Код прочитан, получено {p}% — добавьте снимок следующего', en: 'Frame decoded, {p}% received — add a shot of the next frame',
  },
  'ox.notDone': { ru: 'передача не завершилась', en: 'the transfer didn’t finish' },
  'ox.integrity': { ru: 'данные пришли повреждёнными', en: 'transfer integrity error' },
  'qr.rendererFail': { ru: 'рисование QR-кодов не загрузилось', en: 'the QR renderer didn’t load' },

  // Servers
  'set.serversShare': { ru: 'Поделиться списком', en: 'Share the list' },
  'set.srv_export': { ru: 'Экспорт (QR)', en: 'Export (QR)' },
  'set.srv_import': { ru: 'Импорт (камера)', en: 'Import (camera)' },
  'sx.title': { ru: 'Экспорт серверов', en: 'Export servers' },
  'sx.hint': {
    ru: 'На другом устройстве откройте «Настройки → Сеть → Импорт (камера)» и наведите камеру на код.',
    en: 'On the other device, open Settings → Network → Import (camera) and point the camera at the code.',
  },
  'sx.info': {
    ru: { one: '{n} сервер', few: '{n} сервера', many: '{n} серверов', other: '{n} сервера' }, en: { one: '{n} server', other: '{n} servers' },
  },
  'sx.note': {
    ru: 'Эти серверы добавятся к списку на том устройстве и ничего в нём не заменят. Через серверы идёт связь, и они видят, кто к ним подключается: делитесь только с теми, кому доверяете. Сообщения зашифрованы, какой бы ни был сервер.',
    en: 'They join the list on that device and replace nothing in it. Servers route the traffic and see who connects, so share only with people you trust. Messages stay end-to-end encrypted whatever the server.',
  },
  'ox.importSrvTitle': { ru: 'Импорт серверов', en: 'Import servers' },
  'ox.noServers': { ru: 'нет серверов для экспорта', en: 'no servers to export' },
  'ox.notServerList': {
    ru: 'это не список серверов (возможно, отсканирован другой QR)', en: 'not a server list (a different QR may have been scanned)',
  },
  'ox.noValidServers': { ru: 'в коде нет подходящих серверов', en: 'no valid servers in the code' },
  'ox.allServersExist': { ru: 'все эти серверы уже есть в вашем списке', en: 'all of these servers are already in your list' },
  'ox.serversFull': { ru: 'В списке уже {max} сервера: сначала уберите лишние.', en: 'The list already holds {max} servers: remove some first.' },
  'toast.serversAdded': { ru: 'Добавлено серверов: {added}. Всего в списке: {total}.', en: 'Servers added: {added}. In the list now: {total}.' },

  // The account
  'set.moveTitle': { ru: 'Перенос кодом', en: 'Move by code' },
  'set.moveOut': { ru: 'На другое устройство', en: 'To another device' },
  'set.moveOutHint': { ru: 'Код на этом экране читает камера нового. Это устройство остановится.', en: 'The new one’s camera reads a code on this screen. This device stops.' },
  'set.moveIn': { ru: 'На это устройство', en: 'To this device' },
  'set.moveInHint': { ru: 'Камера читает код с экрана старого. Здешний аккаунт он заменит.', en: 'The camera reads the code on the old one’s screen. It replaces the account here.' },
  'ox.exportTitle': { ru: 'Перенос по QR', en: 'Move by QR' },
  'ox.exportHint': {
    ru: 'На новом устройстве откройте «Настройки → Аккаунт → На это устройство» и держите камеру на коде до конца. Пароль спросит новое устройство.',
    en: 'On the new device, open Settings → Account → To this device, and hold its camera on the code until the end. The new device asks for the password.',
  },
  'ox.exportNoMedia': {
    ru: 'Вложения, файлы из «Избранного» и самые старые сообщения камерой не переносятся.',
    en: 'Attachments, the files in your saved messages and the oldest messages do not travel by camera.',
  },
  'ox.sasLabel': { ru: 'Код сверки:', en: 'Check code:' },
  'ox.exportDone': { ru: 'Код прочитан →', en: 'The code was read →' },
  'mig.banner': { ru: 'Аккаунт перемещён на другое устройство — только чтение.', en: 'The account moved to another device — read-only.' },
  'mig.elsewhere': {
    ru: 'Ваш аккаунт открыт на другом устройстве. Сообщения отсюда не доходят.',
    en: 'Your account is open on another device. Texts from here do not arrive.',
  },
  'mig.reactivate': { ru: 'Вернуть в строй', en: 'Use it here again' },
  'retire.title': { ru: 'Чаты уже на новом устройстве?', en: 'Are your chats on the new device?' },
  'retire.hint': {
    ru: 'Стирайте это устройство, только когда увидите свои чаты на новом: здесь об этом узнать нельзя. Если их там нет, верните это устройство в строй кнопкой наверху и начните перенос снова.',
    en: 'Erase this device only when you see your chats on the new one: nothing here can know that. If they are not there, reactivate this device with the button at the top and move again.',
  },
  'retire.wipe': { ru: 'Стереть это устройство', en: 'Erase this device' },
  'retire.keep': { ru: 'Оставить только для чтения', en: 'Keep it read-only' },

  // One file
  'ft.title': { ru: 'Файл без сети', en: 'A file without a network' },
  'ft.hint': {
    ru: 'Файл переходит с экрана одного устройства в камеру другого. Ни серверы, ни интернет для этого не нужны.',
    en: 'The file passes from one device’s screen to the other’s camera. No servers and no internet take part.',
  },
  'ft.send': { ru: 'Отправить файл', en: 'Send a file' },
  'ft.recv': { ru: 'Принять файл', en: 'Receive a file' },
  'ft.note': {
    ru: 'Это медленно: мегабайт идёт около четырёх минут. Принятый файл появится в «Избранном».',
    en: 'It is slow: a megabyte takes about four minutes. A received file lands in your saved messages.',
  },
  'fq.title': { ru: 'Передача файла по QR', en: 'Send a file by QR' },
  'fq.hint': {
    ru: 'На другом устройстве выберите «Принять файл» и держите его камеру на коде, пока не появится «100%».',
    en: 'On the other device choose “Receive a file” and hold its camera on the code until it says 100%.',
  },
  'fq.info': { ru: '{size} · не меньше {eta}', en: '{size} · {eta} at least' },
  'fq.note': {
    ru: 'Передача идёт без сети и только пока открыт этот лист. Код может прочесть любая камера, которая его видит.',
    en: 'It works offline, and only while this sheet is open. Any camera that sees the code can read it.',
  },
  'ox.importFileTitle': { ru: 'Приём файла', en: 'Receive a file' },
  'qr.fileTooBig': { ru: 'Файл слишком большой (для передачи по QR не больше {mb} МБ)', en: 'File too large (max {mb} MB for QR transfer)' },
  'ox.notFile': { ru: 'это не файл (возможно, отсканирован другой QR)', en: 'not a file (a different QR may have been scanned)' },
  'ox.saveRecvFail': { ru: 'не удалось сохранить принятый файл', en: 'couldn’t save the received file' },
  'toast.fileReceivedSaved': { ru: '«{name}» в «Избранном»', en: '“{name}” is in your saved messages' },
}
