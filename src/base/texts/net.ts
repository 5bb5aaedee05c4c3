import type { TextTable } from '../text.ts'

/** The connection status, the notices about relay lines, and the banner of a changed relay key. */
export const net: TextTable = {
  'status.connecting': { ru: 'подключение…', en: 'connecting…' },
  'status.online': { ru: 'в сети · {up}/{total} серверов', en: 'online · {up}/{total} servers' },
  'status.receiving': { ru: 'в сети · приходят сообщения…', en: 'online · messages are coming in…' },
  'status.noLink': { ru: 'нет связи', en: 'no connection' },
  'status.noServers': { ru: 'нет серверов', en: 'no servers' },
  'status.noLinkYggOnly': { ru: 'нет связи: ни один Ygg-релей не отвечает', en: 'no connection: no Ygg relay answers' },
  'status.noLinkProxy': { ru: 'нет связи: прокси не работает', en: 'no connection: the proxy fails' },
  'status.noLinkUnreach': { ru: 'нет связи: серверы недоступны', en: 'no connection: servers unreachable' },
  'zns.open_net': { ru: 'Открыть настройки сети', en: 'Open the network settings' },
  'toast.ws_rejected': {
    ru: 'Адрес ws:// без шифрования здесь не разрешён. Укажите wss://',
    en: 'An unencrypted ws:// address is not allowed here. Use wss://',
  },
  'bchk.ok': { ru: 'OK', en: 'OK' },
  'bchk.partly': { ru: 'OK (частично)', en: 'OK (partly)' },
  'bchk.bad': { ru: 'расхождение', en: 'mismatch' },
  'bchk.healed': { ru: 'восстановлен {time}', en: 'repaired {time}' },
  'tofu.body': {
    ru: '⚠ <b>Ключ сервера в конфигурации изменился.</b> Возможно, кто-то перехватывает соединение. '
      + 'Zelna продолжает работать с ключом, которому вы доверяли раньше.<br>',
    en: '⚠ <b>The server key in the configuration has changed.</b> Someone may be intercepting the connection. '
      + 'Zelna goes on with the key you trusted before.<br>',
  },
  'tofu.fps': { ru: 'Доверенный: {pinned} · новый: {cur}', en: 'Trusted: {pinned} · new: {cur}' },
  'tofu.accept': { ru: 'Доверять новому ключу', en: 'Trust the new key' },
  'rel.dismiss': { ru: 'Скрыть', en: 'Dismiss' },
  'dbg.netType': { ru: 'Тип (browser)', en: 'Type (browser)' },
  'dbg.masking': { ru: 'Маскировка трафика', en: 'Traffic masking' },
  'dbg.os_net': { ru: 'Сеть ОС', en: 'System online' },
  'dbg.yes': { ru: 'да', en: 'yes' },
  'dbg.no': { ru: 'нет', en: 'no' },
  'dbg.noData': { ru: 'нет данных', en: 'no data' },
  'dbg.spark': { ru: 'средн {average} мс · макс {top} мс · выборка {count}', en: 'average {average} ms · most {top} ms · {count} samples' },
  'dbg.noRelays': { ru: 'Серверов нет.', en: 'There are no servers.' },
  'dbg.loss': { ru: 'Потери', en: 'Loss' },
  'dbg.reconnects': { ru: 'Переподключения', en: 'Reconnects' },
  'dbg.uptime': { ru: 'На связи', en: 'Connected for' },
  'dbg.pending': { ru: 'Ждут ответа', en: 'Awaiting a reply' },
  'dbg.sock': { ru: 'Сокеты', en: 'Sockets' },
}
