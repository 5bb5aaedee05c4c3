import type { TextTable } from '../../text.ts'

/** Over the video that plays. */
export const video: TextTable = {
  'vid.loading': { ru: 'Видео открывается', en: 'Opening the video' },
  'vid.pause': { ru: 'Пауза', en: 'Pause' },
  'vid.seek': { ru: 'Перемотка', en: 'Position' },
  'vid.pos': { ru: '{cur} из {dur}', en: '{cur} of {dur}' },
  'vid.mute': { ru: 'Выключить звук', en: 'Mute' },
  'vid.unmute': { ru: 'Включить звук', en: 'Unmute' },
  'vid.fullscreen': { ru: 'На весь экран', en: 'Full screen' },
  'vid.exitFullscreen': { ru: 'Выйти из полного экрана', en: 'Leave full screen' },
  'vid.retry': { ru: 'Повторить', en: 'Try again' },
  'vid.tryAnyway': { ru: 'Всё равно попробовать', en: 'Try anyway' },

  'vid.tooBigIos': { ru: 'Это видео слишком большое, чтобы смотреть его здесь. Сохраните его', en: 'This video is too large to be played here. Save it to watch it' },
  'vid.storeDown': { ru: 'Хранилище устройства не отвечает. Попробуйте ещё раз', en: 'This device’s storage does not answer. Try again' },
  'vid.openFail': { ru: 'Видео не открылось. Попробуйте ещё раз', en: 'The video did not open. Try again' },
  'vid.hereApp': { ru: 'на этом устройстве', en: 'on this device' },
  'vid.hereBrowser': { ru: 'в этом браузере', en: 'in this browser' },
  'vid.hevcWin': {
    ru: 'Проигрывателю Windows для этого формата нужно дополнение из магазина приложений', en: 'The player of Windows needs an add-on from its store for this format',
  },
}
