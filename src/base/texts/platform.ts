import type { TextTable } from '../text.ts'

/** The client as an application: releases, installing it, and what may befall its storage. */
export const platform: TextTable = {
  'set.update': { ru: 'Обновление', en: 'Update' },
  'set.client_version': { ru: 'Версия веб-клиента', en: 'Version of the web client' },
  'set.update_hint': {
    ru: 'Принудительно загрузить свежую версию: очищает кэш приложения и перезагружает. Сообщения, аккаунт и файлы не затрагиваются.',
    en: 'Loads the newest version afresh: clears the application’s cache and reloads it. Messages, account and files stay as they are.',
  },
  'set.update_now': { ru: 'Обновить приложение', en: 'Update the application' },
  'set.updating': { ru: 'Обновление…', en: 'Updating…' },
  'set.update_failed': {
    ru: 'Не удалось загрузить новую версию. Эта продолжает работать — попробуйте позже.',
    en: 'The new version could not be loaded. This one goes on working; try again later.',
  },
  'upd.web': { ru: 'Вышла новая версия Zelna.', en: 'There is a new version of Zelna.' },

  'rel.mismatch': {
    ru: 'Файлы сайта отличаются от подписанных разработчиком. Пока это не исправлено, не пишите здесь ничего важного.',
    en: 'The site’s files differ from those its publisher signed. Write nothing that matters here until that is mended.',
  },
  'rel.reload': { ru: 'Перезагрузить', en: 'Reload' },
  'rel.unverified': {
    ru: 'Подпись этой версии не удалось проверить, хотя раньше она была верна. Сайт могли подменить. Не пишите ничего личного и спросите того, кто его держит.',
    en: 'The signature of this version cannot be verified, though it was sound before. The site may have been tampered with. Do not write anything private. Ask whoever runs this site.',
  },
  'rel.retry': { ru: 'Проверить снова', en: 'Check again' },

  'pwa.durability': {
    ru: 'Браузер может стереть данные Zelna, когда на диске кончится место. Сохраните копию аккаунта.',
    en: 'Your browser may erase what Zelna keeps when the disk gets full. Save a copy of your account.',
  },
  'pwa.persistWhy': {
    ru: 'Браузер спрашивает о постоянном хранилище: с ним ваши чаты останутся, когда кончится место.',
    en: 'Your browser asks about persistent storage: with it your chats stay when the disk gets full.',
  },
  'pwa.install': { ru: 'Установите Zelna как приложение: так надёжнее.', en: 'Install Zelna as an application: it is safer there.' },
  'pwa.installBtn': { ru: 'Установить', en: 'Install' },
  'bkc.later': { ru: 'Позже', en: 'Later' },
  'bkc.do': { ru: 'Сохранить', en: 'Save a copy' },

  'gate.sub': { ru: 'Установите приложение: в браузере аккаунт может пропасть.', en: 'Install the application: in a browser your account may get lost.' },
  'gate.iosCopy': {
    ru: 'Установленная Zelna начинает заново. Сначала сохраните здесь копию аккаунта, потом откройте её там.',
    en: 'An installed Zelna starts anew. Save a copy of your account here first, then open it in the installed one.',
  },
  'gate.install': { ru: 'Установить', en: 'Install' },
  'gate.copy': { ru: 'Скопировать ссылку', en: 'Copy the link' },
  'gate.copied': { ru: 'Ссылка скопирована', en: 'Link copied' },
  'gate.continue': { ru: 'Продолжить в браузере', en: 'Go on in the browser' },
  'gate.installed': { ru: 'Zelna установлена. Откройте её с главного экрана.', en: 'Zelna is installed. Open it from your home screen.' },
  'gate.ios1': { ru: 'Нажмите «Поделиться» на панели Safari.', en: 'Press Share in the bar of Safari.' },
  'gate.iosMore': { ru: 'Не видно? Сначала нажмите «…».', en: 'Not there? Press “…” first.' },
  'gate.ios2': { ru: 'Выберите «На экран „Домой“».', en: 'Choose Add to Home Screen.' },
  'gate.ios3': { ru: 'Нажмите «Добавить» и откройте Zelna с главного экрана.', en: 'Press Add, then open Zelna from the home screen.' },
  'gate.iosOpenSafari': { ru: 'Установить Zelna можно только из Safari: откройте эту ссылку там.', en: 'Only Safari can install Zelna: open this link there.' },
  'gate.andr1': { ru: 'Откройте меню браузера.', en: 'Open the browser’s menu.' },
  'gate.andr2': { ru: 'Выберите «Установить приложение» или «Добавить на главный экран».', en: 'Choose Install app or Add to Home screen.' },
  'gate.androidOpenChrome': {
    ru: 'Установить Zelna отсюда нельзя: откройте эту ссылку в Chrome.', en: 'Zelna cannot be installed from here: open this link in Chrome.',
  },
}
