import type { TextTable } from '../text.ts'

/** Releases of a shell, which come over the relays or are found on the site. */
export const updater: TextTable = {
  'upd.installed': { ru: 'Ваша версия', en: 'Your version' },
  'upd.none': { ru: 'Обновлений нет', en: 'No updates' },
  'upd.checking': { ru: 'Проверяем…', en: 'Checking…' },
  'upd.check': { ru: 'Проверить обновления', en: 'Check for updates' },
  'upd.download': { ru: 'Скачать', en: 'Download' },
  'upd.install': { ru: 'Установить и перезапустить', en: 'Install and restart' },
  'upd.later': { ru: 'Позже', en: 'Later' },
  'upd.auto': { ru: 'Обновлять автоматически', en: 'Update automatically' },
  'upd.auto_hint': { ru: 'Новая версия скачивается сама, установка ждёт вас.', en: 'New versions are fetched by themselves. Installing waits for you.' },
  'upd.ready': { ru: 'Версия {v} готова к установке', en: 'Version {v} is ready to install' },
  'upd.restart_note': { ru: 'Zelna перезапустится', en: 'Zelna will restart' },
  'upd.avail_sec': { ru: 'Важное обновление безопасности: версия {v}', en: 'Important security update: version {v}' },
  'upd.outdated': { ru: 'Вышла версия {v}, ваша устарела', en: 'Version {v} is out, yours is outdated' },
  'upd.avail_size': { ru: 'Доступна версия {v} ({size})', en: 'Version {v} is available ({size})' },
  'upd.downloading': { ru: 'Скачано {p} %', en: '{p}% downloaded' },
  'upd.space': { ru: 'Для обновления нужно ещё {size} свободного места', en: 'The update needs {size} more free space' },
  'upd.failed': { ru: 'Не удалось установить версию {v}', en: 'Version {v} could not be installed' },
  'upd.perm': {
    ru: 'Разрешите Zelna устанавливать приложения в настройках системы и попробуйте ещё раз.',
    en: 'Allow Zelna to install apps in the system’s settings, then try again.',
  },
  'upd.verify_failed': { ru: 'Подтверждённого обновления не нашлось', en: 'No update that its publisher signed was found' },
  'upd.stale': { ru: 'Давно нет вестей о новых версиях', en: 'No news of releases for a long time' },
  'upd.updated': { ru: 'Zelna обновлена до версии {v}', en: 'Zelna was updated to version {v}' },
  'upd.site_yggonly': { ru: 'Сайт доступен только через обычный интернет', en: 'The site can be reached over the ordinary internet only' },
}
