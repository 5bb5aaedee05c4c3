import type { TextTable } from '../text.ts'

/** Videos in a conversation and in the viewer, and round ones from the camera. */
export const video: TextTable = {
  'vid.msg': { ru: 'Видео', en: 'Video' },
  'vid.aPlay': { ru: 'Смотреть видео', en: 'Play the video' },
  'vid.aDownload': { ru: 'Скачать видео', en: 'Download the video' },
  'vid.aQueued': { ru: 'Видео ждёт загрузки. Нажмите, чтобы отменить', en: 'The video waits for its download. Press to cancel' },
  'vid.aCancel': { ru: 'Видео загружается: {pct} %. Нажмите, чтобы отменить', en: 'The video is downloading: {pct}%. Press to cancel' },
  'vid.aSave': { ru: 'Сохранить видео', en: 'Save the video' },
  'vid.chipGone': { ru: 'Больше не хранится', en: 'No longer available' },
  'vid.chipRetry': { ru: 'Не загрузилось', en: 'Download failed' },
  'vid.queued': { ru: 'Ждёт загрузки', en: 'Waiting' },
  'vid.unavail': { ru: 'Видео недоступно', en: 'This video is unavailable' },
  'vid.overCap': { ru: 'Больше {mb} МБ', en: 'Over {mb} MB' },
  'vid.autoLimit': { ru: 'Нажмите, чтобы скачать', en: 'Tap to download' },
  'vid.cantPlayShort': { ru: 'Здесь не воспроизводится', en: 'Can’t be played here' },
  'vid.cantPlayShortFmt': { ru: '{fmt}: здесь не воспроизводится', en: '{fmt} can’t be played here' },
  'vid.playFail': {
    ru: 'Видео не воспроизводится: возможно, файл повреждён. Попробуйте ещё раз или сохраните его',
    en: 'The video did not play: its file may be damaged. Try again, or save it',
  },
  'vid.cantPlay': { ru: 'Это видео не воспроизводится {here}. Сохраните его и откройте в другом приложении', en: 'This video can’t be played {here}. Save it and open it in another app' },
  'vid.cantPlayCodec': {
    ru: 'Формат {fmt} не воспроизводится {here}. Сохраните видео и откройте его в другом приложении',
    en: '{fmt} can’t be played {here}. Save the video and open it in another app',
  },

  'composer.circle_title': { ru: 'Записать кружочек', en: 'Record a round video' },
  'vnote.recording': { ru: 'Записываем кружочек', en: 'Recording a round video' },
  'vnote.review': { ru: 'Вот что получилось', en: 'This is what it looks like' },
  'vnote.switchCam': { ru: 'Сменить камеру', en: 'Switch the camera' },
  'vnote.stop': { ru: 'Остановить', en: 'Stop' },
  'vnote.retake': { ru: 'Переснять', en: 'Record again' },
  'vnote.send': { ru: 'Отправить кружочек', en: 'Send the round video' },
  'vnote.play': { ru: 'Смотреть', en: 'Play' },
  'vnote.viewOnce': { ru: 'Исчезнет после просмотра', en: 'Disappears once it was seen' },
  'vnote.unavail': { ru: 'Кружочек недоступен', en: 'This round video is unavailable' },
  'vnote.cantPlay': { ru: 'Это устройство не умеет показать этот кружочек', en: 'This device can’t play this round video' },
  'vnote.noCodec': {
    ru: 'Кружочки недоступны: видеокодек не работает. Переустановите пакеты gstreamer1.0-plugins-bad и gstreamer1.0-libav',
    en: 'No round videos here: the video codec does not work. Install gstreamer1.0-plugins-bad and gstreamer1.0-libav again',
  },
  'vnote.noApi': { ru: 'Здесь нельзя записать кружочек', en: 'A round video can’t be recorded here' },
  'vnote.noCam': { ru: 'Нет доступа к камере или микрофону', en: 'No access to the camera or the microphone' },
  'vnote.recErr': { ru: 'Кружочек не записался. Попробуйте ещё раз', en: 'The round video was not recorded. Try again' },
}
