import type { TextTable } from '../text.ts'

/** Voice notes: recording, playing, and the microphone that calls use, too. */
export const voice: TextTable = {
  'composer.rec_title': { ru: 'Записать голосовое', en: 'Record a voice message' },
  'composer.rec_aria': { ru: 'Записать голосовое сообщение', en: 'Record a voice message' },
  'composer.rec_cancel': { ru: 'Отменить запись', en: 'Cancel the recording' },
  'composer.rec_send': { ru: 'Отправить голосовое', en: 'Send the voice message' },
  'voice.recording': { ru: 'Записываем сообщение', en: 'Recording a message' },
  'voice.paused': { ru: 'Запись на паузе', en: 'The recording is paused' },
  'voice.preparing': { ru: 'Готовим микрофон…', en: 'Getting the microphone ready…' },
  'voice.pause': { ru: 'Пауза', en: 'Pause' },
  'voice.resume': { ru: 'Продолжить', en: 'Continue' },
  'voice.micGone': {
    ru: 'Микрофон отключился, запись на паузе. То, что уже сказано, можно отправить',
    en: 'The microphone is gone and the recording is paused. You can send what was said',
  },
  'voice.play': { ru: 'Слушать', en: 'Play' },
  'voice.playErr': { ru: 'Запись не открывается', en: 'This recording can’t be played' },
  'voice.seekHint': { ru: 'Нажмите, чтобы слушать отсюда', en: 'Press to listen from here' },
  'voice.msg': { ru: 'Голосовое сообщение', en: 'Voice message' },
  'voice.rateAria': { ru: 'Скорость {rate}', en: 'Speed {rate}' },
  'voice.player': { ru: 'Сейчас играет', en: 'Now playing' },

  'sys.voiceNoHttps': {
    ru: 'Микрофон доступен только по защищённому адресу (https)', en: 'The microphone needs a secure address (https)',
  },
  'sys.voiceNoMic': {
    ru: 'Нет доступа к микрофону. Разрешите его в настройках браузера', en: 'No access to the microphone. Allow it in your browser’s settings',
  },
  'sys.voiceCodecLoad': {
    ru: 'Запись звука не загрузилась. Проверьте связь и попробуйте ещё раз', en: 'The recorder did not load. Check your connection and try again',
  },
  'sys.voiceCodecInit': { ru: 'Запись звука не запустилась. Попробуйте ещё раз', en: 'The recorder did not start. Try again' },
  'sys.voiceLost': { ru: 'Микрофон не передал звука. Голосовое не отправлено', en: 'The microphone gave no sound. The voice message was not sent' },
  'mic.none': { ru: 'Микрофон не найден', en: 'No microphone was found' },
  'mic.busy': { ru: 'Микрофон занят другой программой или выключен', en: 'The microphone is in use elsewhere or switched off' },
}
