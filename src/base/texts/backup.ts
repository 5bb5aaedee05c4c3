import type { TextTable } from '../text.ts'

/** Taking the account along: its file, and the password that seals it. */
export const backup: TextTable = {
  'backup.rule': {
    ru: 'Не короче 8 символов, с заглавной буквой, цифрой и особым символом.',
    en: 'At least 8 characters, with an uppercase letter, a digit and a special character.',
  },
  'back.accPwDesc': {
    ru: 'Аккаунт уходит под паролем, которым вы открываете Zelna. На новом устройстве его спросят снова.',
    en: 'The account leaves sealed with the password that opens your Zelna. The new device asks for it again.',
  },
  'back.setAccPwDesc': {
    ru: 'У аккаунта ещё нет пароля, а без него перенос открыл бы любой. Этим паролем вы будете открывать Zelna здесь и на новом устройстве. Восстановить его нельзя.',
    en: 'The account has no password yet, and without one anybody could open what leaves. From now on it opens Zelna here and on the new device. It cannot be recovered.',
  },
  'set.tab.acc': { ru: 'Аккаунт', en: 'Account' },
  'set.transfer': { ru: 'Перенос аккаунта', en: 'Account transfer' },
  'set.export_file': { ru: 'Экспорт файлом', en: 'Export to a file' },
  'set.import_file': { ru: 'Импорт файлом', en: 'Import from a file' },
  'set.transfer_hint': {
    ru: 'В файл попадают ключи, контакты, вся переписка и вложения. После экспорта это устройство продолжает работать. Не пользуйтесь одним аккаунтом на двух устройствах сразу: сообщения придут то на одно, то на другое. Импорт заменяет нынешний аккаунт.',
    en: 'The file holds your keys, contacts, all messages and attachments. This device goes on working after an export. Do not use one account on two devices at once: messages would arrive on one or the other. An import replaces the present account.',
  },
  'pf.haveAcc': { ru: 'Уже есть аккаунт? Перенесите его', en: 'Already have an account? Transfer it' },
  'onb.fromFile': { ru: 'Из файла аккаунта', en: 'From account file' },
  'xfer.hint': {
    ru: 'На старом устройстве откройте {path}, потом выберите сохранённый файл здесь. Он займёт место этого нового, пустого аккаунта. После переноса Zelna ещё раз спросит пароль.',
    en: 'On your old device, open {path}, then pick the saved file here. It replaces this new, empty account. Zelna asks for the password once more after the transfer.',
  },
  'ss.backupTitle': { ru: 'Сохраните копию', en: 'Save a backup' },
  'bkc.why': {
    ru: 'Никто не сможет вернуть вам аккаунт, если вы потеряете это устройство или браузер сотрёт данные. Один файл сохранит его.',
    en: 'If you lose this device, or the browser clears its data, nobody can give you back your account. One file keeps it safe.',
  },
  'bkc.last': { ru: 'Последняя копия: {date}', en: 'Last backup: {date}' },
  'bkc.prior': { ru: 'Копия от {date} больше не считается: сохраните новую.', en: 'The backup of {date} no longer counts: save a new one.' },
  'bkc.none': { ru: 'Копии ещё нет.', en: 'There is no backup yet.' },
  'pwc.title': { ru: 'Защитите свои чаты', en: 'Protect your chats' },
  'dev.pwBarWeb': {
    ru: 'У аккаунта нет пароля: любой, у кого есть это устройство, откроет ваши чаты. Задайте пароль.',
    en: 'The account has no password — anyone with access to this device can open your chats. Set a password.',
  },
  'dev.pwBtn': { ru: 'Задать пароль', en: 'Set a password' },
  // The password of a file
  'back.pwTitle': { ru: 'Пароль резервной копии', en: 'Backup password' },
  'back.pwFile': { ru: 'Пароль файла аккаунта', en: 'Account-file password' },
  'backup.desc': {
    ru: 'Файл запечатывается этим паролем. Без него копию не откроет никто, и восстановить его нельзя.',
    en: 'The file is sealed with this password. Nobody opens the copy without it, and it cannot be recovered.',
  },
  'back.descImport': { ru: 'Тот, которым файл был запечатан.', en: 'The one that the file was sealed with.' },
  'back.enterPw': { ru: 'введите пароль', en: 'enter the password' },
  'back.accPwTitle': { ru: 'Ваш пароль от Zelna', en: 'Your Zelna password' },
  'back.setAccPwTitle': { ru: 'Задайте пароль аккаунта', en: 'Set an account password' },
  'back.importPwDesc': {
    ru: 'Тот, которым аккаунт открывался, когда его сохраняли. Он останется паролем и на этом устройстве.',
    en: 'The one that opened the account when it was saved. It stays its password on this device, too.',
  },
  'back.wrongAccPw': { ru: 'Неверный пароль аккаунта', en: 'Wrong account password' },

  // Coming back
  'cf.importReplace': {
    ru: 'Аккаунт из файла займёт место того, что на этом устройстве. Нынешний сотрётся: ключи, контакты, переписка и файлы.',
    en: 'The account from the file takes the place of the one on this device, which is erased: keys, contacts, messages and files.',
  },
  'imp.replace': { ru: 'Заменить', en: 'Replace' },
  'imp.errCorruptFile': { ru: 'Файл повреждён или это не файл аккаунта. Ничего не изменено.', en: 'The file is damaged or no account file. Nothing was changed.' },
  'imp.errNotZelna': { ru: 'Это не файл аккаунта Zelna. Ничего не изменено.', en: 'This is no Zelna account file. Nothing was changed.' },
  'imp.errUnencrypted': {
    ru: 'Этот файл не защищён паролем, а такой мог подделать кто угодно. Ничего не изменено.',
    en: 'This file is not sealed with a password, so anybody could have forged it. Nothing was changed.',
  },
  'imp.errKdf': {
    ru: 'Файл требует больше памяти или времени, чем бывает у настоящих. Ничего не изменено.',
    en: 'The file asks for more memory or time than any real one does. Nothing was changed.',
  },
  'imp.errWrongPw': { ru: 'Пароль неверен, или файл повреждён. Ничего не изменено.', en: 'Wrong password, or a damaged file. Nothing was changed.' },
  'imp.errCorruptAcc': {
    ru: 'Файл открылся, но аккаунт в нём этой версии непонятен. Ничего не изменено.',
    en: 'The file opened, but this version cannot read the account in it. Nothing was changed.',
  },
  'imp.errBusy': {
    ru: 'Прежний аккаунт ещё занят отправкой или приёмом. Ничего не изменено, попробуйте через минуту.',
    en: 'The present account is still sending or receiving. Nothing was changed, try again in a minute.',
  },
  'imp.errNoRoom': {
    ru: 'Аккаунту из файла не хватило места. Прежний остался как был. Освободите место и попробуйте снова.',
    en: 'There is no room for the account from the file. The present one stays as it was. Free up space and try again.',
  },
  'bk.kdfFail': {
    ru: 'Не хватило памяти, чтобы вычислить ключ файла (Argon2id, 768 МБ). Закройте другие приложения и попробуйте снова.',
    en: 'Not enough memory to compute the account file key (Argon2id 768 MiB). Close other apps and try again.',
  },
  'bk.impPutFail': {
    ru: 'Старые сообщения и файлы, которые не удалось записать: {n} ({err}).',
    en: 'Older messages and files that could not be written: {n} ({err}).',
  },
  'bk.opening': { ru: 'Расшифровываю аккаунт…', en: 'Decrypting the account…' },
  'bk.badFile': {
    ru: 'Это не файл аккаунта Zelna, или он повреждён (код: {why}). Ничего не изменено.',
    en: 'This is not a Zelna account file, or it is damaged (code: {why}). Nothing was changed.',
  },
  'bk.hdrTamper': {
    ru: 'Этот файл нельзя прочесть: его заголовок не подходит к содержимому. Он повреждён или изменён. Ничего не изменено; попробуйте исходный файл или другую копию.',
    en: 'This file cannot be read: its header does not match its contents — damaged or altered. Nothing was changed; try the original file or another copy.',
  },
  'bk.textTooBig': {
    ru: 'Для старого формата этот файл слишком велик ({size}). Экспортируйте аккаунт заново: новые файлы .zelnabak бывают любого размера.',
    en: 'This file is too large for the old format ({size}) — it cannot be read whole. Export the account again: the new .zelnabak files stream at any size.',
  },
  'read.fileFail': { ru: 'не удалось прочесть файл', en: 'couldn’t read the file' },
  'bk.impGreets': {
    ru: 'Сообщения от контактов могут идти до получаса. Напишите первыми, и они придут сразу.',
    en: 'Messages from your contacts may take up to half an hour to arrive. Write first, and they come at once.',
  },
  'bk.impInterrupted': {
    ru: 'Импорт аккаунта оборвался: не хватает старых сообщений и файлов. Импортируйте тот же файл ещё раз, пока ничего не написали: он заменит то, что здесь есть.',
    en: 'The import of this account was cut off: older messages and files are missing. Import the same file again before you write anything: it replaces what is here.',
  },
  'imp.notBack': {
    ru: 'На устройстве нет места, и ваш прежний аккаунт ещё может пропасть. Не закрывайте это окно: освободите место и нажмите «ОК».',
    en: 'The device is full, and the account that you had until now may still be lost. Keep this window open, free up space, and press OK.',
  },
  'imp.notKept': {
    ru: 'На устройстве нет места, и пришедший аккаунт ещё может пропасть. Не закрывайте это окно: освободите место и нажмите «ОК».',
    en: 'The device is full, and the account that has just come may still be lost. Keep this window open, free up space, and press OK.',
  },
  'bk.impPartial': {
    ru: 'Аккаунт и настройки восстановлены. Старые сообщения и файлы: {got} из {want} частей.',
    en: 'The account and its settings are restored. Older messages and files: {got} of {want} pieces.',
  },
  'bk.impCut': { ru: 'Файл обрезан: должно быть {want}, а в нём {has}.', en: 'The file is truncated: expected {want}, the file has {has}.' },
  'bk.impStopped': {
    ru: 'Вы остановили восстановление. Импортируйте тот же файл ещё раз, пока ничего не написали: он заменит то, что здесь есть.',
    en: 'You stopped the restore. Import the same file again before you write anything: it replaces what is here.',
  },
  'bk.impDamaged': { ru: 'Конец файла повреждён: прочлось не всё.', en: 'The end of the file is damaged — not everything could be read.' },
  'bk.impBad': { ru: 'Пропущено повреждённых блоков: {n}.', en: 'Damaged blocks skipped: {n}.' },
  'bk.impNoSpace': {
    ru: 'На устройстве кончилось место: не записано старых сообщений и файлов {n} ({err}). Освободите место и импортируйте тот же файл ещё раз, пока ничего не написали.',
    en: 'The device ran out of space: {n} older messages and files were not written ({err}). Free up space and import the same file again before you write anything.',
  },
  'bk.impTitle': { ru: 'Импорт аккаунта', en: 'Importing the account' },
  'bk.impHint': {
    ru: 'Файл читается с диска по частям. Не закрывайте это окно.',
    en: 'The file is read from disk piece by piece. Keep this window open.',
  },
  'bk.hint': {
    ru: 'Файл запечатывается паролем аккаунта и пишется по частям. Это устройство продолжает работать, но что придёт на него потом, в файл не попадёт. Не закрывайте это окно.',
    en: 'The file is sealed with your account password and written piece by piece. This device goes on working, but what comes to it afterwards is not in the file. Keep this window open.',
  },
  'bk.scanning': { ru: 'Измеряю размер…', en: 'Measuring size…' },
  'bk.scanned': { ru: 'Измеряю: записей {n}, {size}', en: 'Measuring: {n} records, {size}' },
  'bk.scanFail': {
    ru: 'Не удалось прочесть старые сообщения и файлы. Экспорт отменён: копию без них сохранять нельзя.',
    en: 'Couldn’t read the older messages and files. The export is cancelled: a copy without them must not be saved.',
  },
  'bk.bigConfirm': {
    ru: 'Файл аккаунта займёт {size}. Экспорт продлится несколько минут и потребует столько же места на диске. Продолжить?',
    en: 'The account file will be {size}. The export takes minutes and the same amount of disk space. Continue?',
  },
  'bk.blobTooBig': {
    ru: 'Этот браузер сохраняет аккаунт только через память, а в нём {size} (предел {max}). Откройте Zelna в Chrome, Edge или Firefox: там файл пишется сразу на диск.',
    en: 'This browser can only save the account through memory, and it is {size} (limit {max}). Open Zelna in Chrome/Edge or Firefox, where it streams to disk.',
  },
  'bk.choose': {
    ru: 'Теперь выберите, куда сохранить файл. Прежний файл с тем же именем сотрётся, как только вы его выберете.',
    en: 'Now choose where to save the file. An earlier file of the same name is emptied as soon as you choose it.',
  },
  'bk.chooseOk': { ru: 'Выбрать место', en: 'Choose a place' },
  'bk.sealing': { ru: 'Зашифровываю аккаунт…', en: 'Encrypting the account…' },
  'bk.writing': { ru: '{done} из {total} · {pct}% · осталось {eta}', en: '{done} of {total} · {pct}% · {eta} left' },
  'bk.cancelling': { ru: 'Отменяю…', en: 'Cancelling…' },
  'bk.cancelled': { ru: 'Экспорт отменён, ничего не сохранено.', en: 'Export cancelled — nothing was saved.' },
  'bk.partial': {
    ru: 'Файл сохранён ({size}), но часть записей в него не попала: хранилище изменилось во время экспорта. Повторите экспорт, чтобы получить полный файл.',
    en: 'The file was saved ({size}) but some records were left out: the store changed during the export. Repeat the export for a complete file.',
  },
  'bk.done': {
    ru: 'Аккаунт сохранён: {size}, частей старых сообщений и файлов {n}.',
    en: 'Account saved: {size}, with {n} pieces of older messages and files.',
  },
  // After each export, and where one is offered: a phone keeps the file among its own downloads.
  'bk.elsewhere': {
    ru: 'Храните файл и на другом устройстве, иначе он пропадёт вместе с этим.',
    en: 'Keep the file on another device, too, or it is lost with this one.',
  },
  'bk.writeFail': {
    ru: 'Не удалось записать файл аккаунта ({e}). Выберите другое место, например «Загрузки», и попробуйте снова.',
    en: 'Couldn’t write the account file ({e}). Pick another location (e.g. Downloads) and try again.',
  },
  'bk.unproven': {
    ru: 'Браузер не подтвердил, что сохранил файл целиком. Проверьте загрузки; если сомневаетесь, экспортируйте ещё раз.',
    en: 'The browser did not confirm that it saved the whole file. Look into your downloads; if in doubt, export again.',
  },
  'back.exportFail': { ru: 'Не удалось собрать файл экспорта', en: 'Couldn’t build the export file' },
  'ox.preparing': { ru: 'Готовим аккаунт к переносу…', en: 'Preparing the account…' },
  'ox.stays': {
    ru: 'Не удалось подготовить перенос. Ничего не показано, аккаунт по-прежнему живёт на этом устройстве. Попробуйте через минуту.',
    en: 'The move could not be prepared. Nothing was shown, and the account still lives on this device. Try again in a minute.',
  },
  'ox.tooLarge': {
    ru: 'Аккаунт слишком большой для переноса кодом. Он по-прежнему живёт на этом устройстве: перенесите его файлом.',
    en: 'The account is too large to move by code. It still lives on this device: move it by file.',
  },
  'ox.exportFrozen': {
    ru: 'Это устройство только для чтения. Сначала верните его в строй.', en: 'This device is read-only — reactivate it first, then export.',
  },
  'ox.frozenOnCancel': {
    ru: 'Теперь это устройство только для чтения. Снимок аккаунта был показан, и его могли прочесть. Если перенос не состоялся, верните устройство в строй кнопкой наверху.',
    en: 'This device is now read-only. An account snapshot was shown and may have been scanned. If the transfer didn’t happen, reactivate it with the button at the top.',
  },
  'ox.importAccTitle': { ru: 'Приём аккаунта', en: 'Receive the account' },
  'ox.unzipErr': { ru: 'аккаунт не распаковался', en: 'decompression error' },
  'migrate.reactivateConfirm': {
    ru: 'Вернуть аккаунт в строй на этом устройстве?\n\n⚠ Он всё ещё работает на другом. Шифрованию это не повредит, но сообщения будут приходить то туда, то сюда. Делайте это, только если тем устройством больше не пользуетесь.',
    en: 'Reactivate the account on this device?\n\n⚠ It’s still active on another device. This won’t harm encryption, but incoming messages will arrive on one device or the other. Do this only if you no longer use the old device.',
  },
  'migrate.staysThere': { ru: 'То, что вы написали и прочли там, останется там.', en: 'What you wrote and read there stays there.' },
  'imp.onlyHere': { ru: 'Теперь пользуйтесь Zelna только здесь.', en: 'Now use Zelna only here.' },
  'retire.wipeConfirm': {
    ru: 'Вы видите свои чаты на новом устройстве? Если их там нет, аккаунт пропадёт навсегда.',
    en: 'Do you see your chats on the new device? If they are not there, the account is lost for good.',
  },
}
