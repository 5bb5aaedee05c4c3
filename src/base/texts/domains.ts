import type { TextTable } from '../text.ts'

/** Domains, the servers behind them, and the sites that open by them. */
export const domains: TextTable = {
  'ns.dom.title': { ru: 'Домены', en: 'Domains' },
  'ns.dom.mine': { ru: 'Мои домены', en: 'My domains' },
  'ns.dom.emptyTitle': { ru: 'Свой домен для мини-сайта', en: 'Your own domain for a mini-site' },
  'ns.dom.emptyLead': {
    ru: 'Домен вида alice.zelna указывает на ваш сервер в Yggdrasil. Сайт открывается в Zelna через релеи.',
    en: 'A domain like alice.zelna points to your server on Yggdrasil. The site opens in Zelna via relays.',
  },
  'ns.dom.emptyNeed': {
    ru: 'Нужен сервер с zelna-site. Без него домен можно просто занять.', en: 'You need a server running zelna-site. Without one you can still reserve the domain.',
  },
  'ns.dom.new': { ru: 'Зарегистрировать домен', en: 'Register a domain' },
  'ns.dom.newTitle': { ru: 'Новый домен', en: 'New domain' },
  'ns.dom.ph': { ru: 'имя', en: 'name' },
  'ns.dom.zone': { ru: 'Зона', en: 'Zone' },
  'ns.dom.zoneHint': {
    ru: '{name}.zelna и {name}.a — разные домены, их могут занять разные люди.', en: '{name}.zelna and {name}.a are different domains; different people can own them.',
  },
  'ns.dom.zoneFind': { ru: 'Найти зону', en: 'Find a zone' },
  'ns.dom.zoneNone': { ru: 'Такой зоны нет', en: 'No such zone' },
  'ns.dom.zonePick': { ru: 'Выберите зону из списка', en: 'Choose a zone from the list' },
  'ns.dom.guessNote': {
    ru: 'Короткие и частые имена можно угадать. Адреса серверов видит только тот, кто знает имя.',
    en: 'Short and common names can be guessed. Server addresses are visible only to those who know the name.',
  },
  'ns.freeHint.domain': {
    ru: 'Домен бесплатно и продлевается само, пока вы пользуетесь Zelna.', en: 'The domain is free and renews itself while you use Zelna.',
  },
  'ns.reg.srv': { ru: 'У меня уже есть сервер сайта', en: 'I already have a site server' },
  'ns.reg.srvHint': {
    ru: 'Вставьте запрос доступа, который напечатал установщик zelna-site. Сервер получит доступ вместе с именем.',
    en: 'Paste the access request the zelna-site installer printed. The server gets access together with the name.',
  },
  'ns.dom.done': { ru: '{name} — ваш. Сеть закрепит его в течение часа.', en: '{name} is yours. The network will settle it within an hour.' },
  'ns.dom.doneHint': {
    ru: 'Чтобы домен куда-то вёл, добавьте сервер с zelna-site.', en: 'To make the domain point somewhere, add a server running zelna-site.',
  },
  'ns.dom.grace': {
    ru: 'Продлите до {date2}, иначе домен освободится и его сможет занять кто угодно.', en: 'Renew by {date2}, or the domain will be released and anyone can take it.',
  },

  // The servers of one
  'ns.dom.servers': { ru: 'Серверы', en: 'Servers' },
  'ns.dom.serversN': {
    ru: { one: 'Сервер: {n}', few: 'Сервера: {n}', many: 'Серверов: {n}', other: 'Сервера: {n}' }, en: { one: 'Server: {n}', other: 'Servers: {n}' },
  },
  'ns.dom.noServersShort': { ru: 'Нет сервера', en: 'No server' },
  'ns.dom.noServers': { ru: 'Сервера пока нет — домен никуда не ведёт.', en: 'No server yet — the domain doesn’t point anywhere.' },
  'ns.dom.laneServer': { ru: 'Публикует сервер · ключ {kid}', en: 'Published by server · key {kid}' },
  'ns.dom.addServer': { ru: 'Добавить сервер', en: 'Add server' },
  'ns.dom.open': { ru: 'Открыть сайт', en: 'Open site' },
  'ns.dom.backup': {
    ru: 'Ключи домена лежат в вашем аккаунте. Без резервной копии домен останется, но управлять им не получится.',
    en: 'Domain keys live in your account. Without a backup the domain stays, but you can’t manage it.',
  },
  'ns.op2.sending': { ru: 'Отправляем серверу доступ… обычно около 15 секунд', en: 'Sending the server its access… usually about 15 seconds' },
  'ns.op2.wait': {
    ru: 'Доступ отправлен. Ждём подтверждения сети — обычно до часа', en: 'Access sent. Waiting for the network to confirm — usually up to an hour',
  },
  'ns.op2.queued': {
    ru: 'Изменение уйдёт в течение часа: сеть принимает одно изменение имени в час',
    en: 'The change goes out within an hour: the network takes one change per name per hour',
  },
  'ns.op2.fail': {
    ru: 'Не удалось отправить серверу доступ. Измените список серверов, чтобы повторить', en: 'Couldn’t send the server its access. Change the server list to try again',
  },
  'ns.op2.until': { ru: 'Серверов: {n}. Доступ действует до {date}', en: 'Servers: {n}. Access is valid until {date}' },
  'ns.op2.renew': {
    ru: 'Приложение само продлит доступ за 14 дней до конца, если будет открыто. Иначе в тот день сайт перестанет открываться.',
    en: 'The app extends the access by itself 14 days before it ends, if it’s open. Otherwise the site stops opening that day.',
  },
  'ns.tg.title': { ru: 'Новый сервер', en: 'New server' },
  'ns.tg.for': { ru: 'для {name}', en: 'for {name}' },
  'ns.tg.pasteTrust': {
    ru: 'Сервер сам будет менять свои адреса. Вставьте запрос доступа из zelna-site.', en: 'The server will change its own addresses. Paste the access request from zelna-site.',
  },
  'ns.tg.trustPh': { ru: 'Запрос доступа', en: 'Access request' },
  'ns.tg.trustBtn': { ru: 'Доверить', en: 'Delegate' },
  'ns.tg.trustHint': {
    ru: 'Сервер {kid} сможет менять только свои адреса. Управлять доменом он не может.', en: 'Server {kid} can change only its own addresses. It can’t manage the domain.',
  },
  'ns.tg.trusted': { ru: 'Доверено серверу {kid}', en: 'Delegated to server {kid}' },
  'ns.tg.errBad': { ru: 'Не похоже на код zelna-site', en: 'This doesn’t look like an zelna-site code' },
  'ns.tg.errRole': {
    ru: 'Это запрос на продление — вставьте его в «Доверить продление»', en: 'This is a renewal request — paste it under “Delegate renewal”',
  },
  'ns.tg.errMaxLanes': { ru: 'Не больше 4 доверенных серверов', en: '4 delegated servers max' },
  'ns.key.lanes': { ru: 'Доверенные серверы', en: 'Delegated servers' },
  'ns.key.laneKid': { ru: 'ключ {kid}', en: 'key {kid}' },
  'ns.key.laneSub': { ru: 'Только свои адреса', en: 'Its own addresses only' },
  'ns.key.noLanes': { ru: 'Доверенных серверов нет.', en: 'No delegated servers.' },
  'ns.key.revoke': { ru: 'Отозвать', en: 'Revoke' },
  'ns.key.revoked': { ru: 'Отозвано — обновится в течение часа', en: 'Revoked — updates within an hour' },
  'ns.key.revokeFail': {
    ru: 'Не удалось отозвать ключ {kid} — сервер всё ещё может менять адреса домена. Повторите.',
    en: 'Couldn’t revoke key {kid} — the server can still change the domain’s addresses. Try again.',
  },
  'ns.key.renewer': { ru: 'Доверить продление', en: 'Delegate renewal' },
  'ns.key.renewerHint': {
    ru: 'Он сможет продлить имя, если вы потеряете устройство, но не сможет его изменить.', en: 'They can renew the name if you lose your device, but can’t change it.',
  },
  'ns.key.renewerSet': { ru: 'Продление доверено', en: 'Renewal delegated' },
  'ns.key.badRenewer': { ru: 'Не похоже на запрос сервера на продление', en: 'This doesn’t look like a renewal request from a server' },
  'ns.key.codePh': { ru: 'Код', en: 'Code' },

  // A site by its domain
  'ns.btn.copyLink': { ru: 'Скопировать ссылку', en: 'Copy link' },
  'ns.site.soon': {
    ru: 'Мини-сайты появятся в следующей версии. Домен уже работает.', en: 'Mini-sites are coming in the next version. The domain already works.',
  },
  'ns.site.noTarget': { ru: 'У домена пока нет сервера', en: 'This domain has no server yet' },
  'ns.site.noExit': {
    ru: 'Сайт пока не открыть: в сети ещё нет релеев, которые выводят к сайтам', en: 'The site can’t open yet: no relay in the network leads to sites yet',
  },
  'site.about': { ru: 'О сайте', en: 'About this site' },
  'site.open': { ru: 'Открыть', en: 'Open' },
  'site.signIn': { ru: 'Войти', en: 'Sign in' },
  'site.gets': { ru: 'Что узнает сайт', en: 'What the site gets' },
  'site.getsGuest': { ru: 'Ничего о вас: сайт откроется без входа.', en: 'Nothing about you: the site opens without signing in.' },
  'site.getsLogin': {
    ru: 'Номер вашего аккаунта на этом сайте. На каждом сайте он свой. Сайт не узнает ваш адрес, имена и кошелёк.',
    en: 'A number for your account on this site. It is different on every site. The site does not learn your address, names or wallet.',
  },
  'site.netMain': { ru: 'Основная сеть Zelna', en: 'Zelna main network' },
  'site.tick': { ru: 'Входить автоматически', en: 'Sign in automatically' },
  'site.tickHint': { ru: 'Входить на {host} без пароля', en: 'Sign in to {host} without a password' },
  'site.tickWarn': {
    ru: 'Сайт может следить за вами по этой ссылке — ваши данные могут утечь. Будьте осторожны.',
    en: 'The site can track you through this link — your data may leak. Be careful.',
  },
  // Said by the window itself
  'site.unavailable': { ru: 'Сайт недоступен', en: 'Site unavailable' },
  'site.cause.offline': { ru: 'Нет связи с сетью Zelna', en: 'No connection to the Zelna network' },
  'site.cause.noExit': { ru: 'Нет выходного релея', en: 'No exit relay' },
  'site.cause.noAnswer': { ru: 'Сайт не ответил', en: 'The site did not answer' },
  'site.cause.refused': { ru: 'Сайт ответил ошибкой', en: 'The site answered with an error' },
  'site.reload': { ru: 'Обновить', en: 'Reload' },
  'site.back': { ru: 'Назад', en: 'Back' },
  'site.close': { ru: 'Закрыть', en: 'Close' },
  'site.notZelna': { ru: 'Это не адрес Zelna', en: 'This is not an Zelna address' },
  'site.address': { ru: 'Адрес сайта', en: 'Site address' },
  'site.remember': { ru: 'Запомнить сайт', en: 'Remember this site' },
  'site.forget': { ru: 'Забыть сайт', en: 'Forget this site' },
  'apps.sites': { ru: 'Мини-сайты', en: 'Mini-sites' },
}
