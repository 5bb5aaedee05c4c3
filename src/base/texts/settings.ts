import type { TextTable } from '../text.ts'

/** The settings page, and what the application says of itself. */
export const settings: TextTable = {
  'set.title': { ru: 'Настройки', en: 'Settings' },
  'set.back': { ru: 'Назад', en: 'Back' },
  'set.home.aria': { ru: 'На главный экран', en: 'To the main screen' },
  'set.sections': { ru: 'Разделы настроек', en: 'Sections of the settings' },
  'set.tab.net': { ru: 'Сеть', en: 'Network' },
  'set.tab.sec': { ru: 'Безопасность', en: 'Security' },
  'set.tab.priv': { ru: 'Приватность', en: 'Privacy' },
  'set.tab.notif': { ru: 'Уведомления', en: 'Notifications' },
  'set.tab.ui': { ru: 'Интерфейс', en: 'Interface' },
  'set.passOn': { ru: 'Пароль задан', en: 'Password set' },
  'set.passOff': { ru: 'Пароль не задан', en: 'No password' },

  // Leaving with something unsaved
  'set.leave.title': { ru: 'Сохранить настройки и вернуться в мессенджер?', en: 'Save the settings and go back to the messenger?' },
  'set.leave.body': { ru: 'Некоторые изменения не сохранены.', en: 'Some changes are not saved.' },
  'set.leave.save': { ru: 'Сохранить и вернуться', en: 'Save and go back' },
  'set.leave.discard': { ru: 'Выйти без сохранения', en: 'Leave without saving' },

  // Network
  'set.servers': { ru: 'Серверы', en: 'Servers' },
  'set.serversHint': {
    ru: 'Серверы передают запечатанные письма и не могут их прочесть. Код под адресом — отпечаток ключа: сравните его с тем, что публикует владелец сервера.',
    en: 'Servers pass sealed letters on and cannot read them. The code below an address is the fingerprint of its key: compare it with the one its operator publishes.',
  },
  'set.serversEdit': { ru: 'Список серверов', en: 'Server list' },
  'set.serversEditHint': { ru: 'Один адрес с ключом на строку.', en: 'One address with its key on each line.' },
  'set.serversBad': {
    ru: { one: 'Строка {list} — не адрес сервера, она не будет использована.', many: 'Строки {list} — не адреса серверов, они не будут использованы.' },
    en: { one: 'Line {list} is no server address and will not be used.', other: 'Lines {list} are no server addresses and will not be used.' },
  },
  'set.save_servers': { ru: 'Сохранить серверы', en: 'Save servers' },
  'srv.noneSet': { ru: 'Серверы не заданы — добавьте ниже.', en: 'No servers set. Add some below.' },
  'status.pingMs': { ru: '{ms} мс', en: '{ms} ms' },
  'set.relay_dir': { ru: 'Запасные серверы из каталога сети', en: 'Backup relays from the network catalogue' },
  'set.relay_dir_hint': {
    ru: 'Пока не отвечает ни один ваш сервер, сообщения передают другие.',
    en: 'While none of your relays answers, others carry your messages.',
  },
  'relay.dir': { ru: 'запасной', en: 'backup' },
  'set.net.debug': { ru: 'Отладка сети', en: 'Network debug' },
  'set.net.debug_hint': {
    ru: 'По умолчанию выключено: логи, трейсы и монитор сети не собираются и скрыты (меньше расхода памяти). Включайте только для диагностики.',
    en: 'Off by default: no logs, traces or network figures are collected or shown, which saves memory. Switch it on only to find out what is wrong.',
  },
  'set.tab.netmon': { ru: 'Монитор', en: 'Monitor' },
  'set.netmon_hint': {
    ru: 'Живые метрики: RTT-зонд каждые ~2с, окно истории 2 мин. Данные собираются клиентом.',
    en: 'Live figures: one probe about every 2 s, two minutes of history. This client measures them itself.',
  },
  'relay.standby': { ru: 'в резерве', en: 'standby' },
  'net.relayKeyTitle': { ru: 'Ключ сервера', en: 'Key of the server' },
  'ver.unknown': { ru: 'версия неизвестна', en: 'version unknown' },

  // Files
  'set.autoLoadMedia': { ru: 'Автозагрузка файлов/изображений', en: 'Load files and pictures by themselves' },
  'set.autoLoadMediaHint': {
    ru: 'Картинки загружаются и показываются без нажатия.', en: 'Pictures are loaded and shown without a tap.',
  },

  // Notifications
  'set.notif': { ru: 'Уведомления на рабочем столе', en: 'Desktop notifications' },
  'set.notifHint': { ru: 'Без имени и текста: только «Новое сообщение».', en: 'Without name or text: just “New message”.' },
  'notif.disclosure': {
    ru: 'Уведомление скажет только «{body}», без имени и текста. Но его увидит каждый, кто смотрит на экран, и сама система узнает, когда вам пишут. Включить?',
    en: 'A notification says no more than “{body}”, without name or text. But whoever looks at the screen sees it, and the system learns when you get a message. Turn them on?',
  },
  'notify.body': { ru: 'Новое сообщение', en: 'New message' },
  'notif.turnOn': { ru: 'Включить', en: 'Turn on' },
  'notif.unsupported': { ru: 'Ваш браузер не поддерживает уведомления.', en: 'Your browser doesn’t support notifications.' },
  'notif.denied': {
    ru: 'Браузер заблокировал уведомления — включите их в настройках сайта.',
    en: 'Your browser blocked notifications — enable them in the site settings.',
  },
  'pwa.iosNotify': {
    ru: 'Чтобы получать уведомления на iPhone и iPad, добавьте Zelna на экран «Домой» и включите их там.',
    en: 'For notifications on an iPhone or iPad, add Zelna to the home screen and turn them on there.',
  },
  'set.sound': { ru: 'Звук сообщения', en: 'Message sound' },
  'set.snd_default': { ru: 'Стандартный', en: 'Standard' },
  'set.snd_ooh': { ru: 'Голос', en: 'Voice' },
  'set.snd_beep2': { ru: 'Два тона', en: 'Two tones' },
  'set.snd_ding': { ru: 'Колокольчик', en: 'Bell' },
  'set.snd_off': { ru: 'Без звука', en: 'No sound' },
  'set.volume': { ru: 'Громкость', en: 'Volume' },
  'set.snd_inchat': { ru: 'Тихий звук в открытом диалоге (25%)', en: 'Quiet sound in the open chat (25%)' },
  'set.snd_sent': { ru: 'Тихий тик при отправке сообщения', en: 'Quiet tick when a message is sent' },
  'set.vibOn': { ru: 'вибрация', en: 'vibration' },
  'set.vib': { ru: 'Вибрация при сообщении', en: 'Vibrate for messages' },

  // Interface
  'set.lang': { ru: 'Язык', en: 'Language' },
  'set.ui.langHint': {
    ru: 'Язык меняется сразу. Переписка и адреса остаются как есть.',
    en: 'The language changes at once. Chats and addresses stay as they are.',
  },
  'set.theme': { ru: 'Тема', en: 'Theme' },
  'set.ui.thDefault': { ru: 'Основная', en: 'Default' },
  'set.ui.thDark': { ru: 'Тёмная', en: 'Dark' },
  'set.ui.thLight': { ru: 'Светлая', en: 'Light' },
  'set.ui.thGlass': { ru: 'Стеклянная', en: 'Glass' },
  'set.ui.thAuto': { ru: 'Автопереключение', en: 'Switch automatically' },
  'set.ui.thAutoHint': { ru: 'Светлая или тёмная, как в системе.', en: 'Light or dark, like your system.' },
  'set.ui.effLight': { ru: 'Сейчас светлая.', en: 'Now: light.' },
  'set.ui.effDark': { ru: 'Сейчас тёмная.', en: 'Now: dark.' },
  'set.ui.textSize': { ru: 'Размер текста', en: 'Text size' },
  'set.ui.textSize_small': { ru: 'Мелкий', en: 'Small' },
  'set.ui.textSize_normal': { ru: 'Обычный', en: 'Normal' },
  'set.ui.textSize_large': { ru: 'Крупный', en: 'Large' },
  'set.ui.textSize_xlarge': { ru: 'Очень крупный', en: 'Very large' },
  'set.ui.textSize_max': { ru: 'Самый крупный', en: 'Largest' },
  'set.ui.textSize_reset': { ru: 'Как в системе', en: 'Same as the system' },
  'set.ui.textSize_resetHint': { ru: 'Размер следует за настройкой системы.', en: 'Follows your system’s text size.' },
  'set.ui.textSize_sys': { ru: 'В системе: {pct}%', en: 'System: {pct}%' },
  'set.ui.textSize_sysNone': { ru: 'Размер системы неизвестен', en: 'The system’s size is unknown' },
  'set.ui.textSize_sysEngine': { ru: 'Браузер сам увеличивает текст', en: 'The browser enlarges text itself' },
  'set.ui.textSize_total': { ru: 'Итого: {pct}%', en: 'Total: {pct}%' },
  'set.ui.textSize_capped': { ru: 'больше нельзя', en: 'the maximum' },
  'set.ui.textSize_hint': {
    ru: 'Отпустите ползунок, и изменится весь интерфейс.',
    en: 'Let go of the slider to resize the whole interface.',
  },
  'set.ui.textSize_sample': { ru: 'Так будут выглядеть сообщения.', en: 'This is what messages will look like.' },
  'set.chatbg': { ru: 'Фон чата', en: 'Chat background' },
  'chatbg.relay_mesh': { ru: 'Сеть', en: 'Net' },
  'chatbg.micro_dots': { ru: 'Точки', en: 'Dots' },
  'chatbg.spark': { ru: 'Знак', en: 'Mark' },
  'chatbg.topo': { ru: 'Волны', en: 'Waves' },
  'chatbg.hairline': { ru: 'Штрих', en: 'Lines' },
  'chatbg.none': { ru: 'Нет', en: 'None' },
  'set.lowpower': { ru: 'Экономичный режим', en: 'Economy mode' },
  'set.lowpower_hint': { ru: 'Без размытия, теней и анимации.', en: 'No blur, no shadows, no movement.' },

  // About
  'about.client': { ru: 'Версия', en: 'Version' },
  'about.servers': { ru: 'Серверы', en: 'Servers' },
  'about.body': {
    ru: 'Сообщения шифруются на вашем устройстве и открываются только у собеседника.',
    en: 'Messages are sealed on your device and open only on the other person’s.',
  },
}
