import type { TextTable } from '../text.ts'

/** Calls: the screen of one, what went wrong, and their settings. */
export const calls: TextTable = {
  'call.start': { ru: 'Позвонить', en: 'Call' },
  'call.calling': { ru: 'Звоним…', en: 'Calling…' },
  'call.ringing': { ru: 'Идут гудки…', en: 'Ringing…' },
  'call.incoming': { ru: 'Входящий звонок', en: 'Incoming call' },
  'call.connecting': { ru: 'Соединяем…', en: 'Connecting…' },
  'call.recovering': { ru: 'Связь прервалась, восстанавливаем…', en: 'The line broke off, getting it back…' },
  'call.tapAudio': { ru: 'Коснитесь экрана, чтобы включить звук', en: 'Tap the screen to turn the sound on' },
  'call.accept': { ru: 'Ответить', en: 'Answer' },
  'call.decline': { ru: 'Отклонить', en: 'Decline' },
  'call.hangup': { ru: 'Завершить', en: 'Hang up' },
  'call.mute': { ru: 'Без микрофона', en: 'Mute' },
  'call.mini': { ru: 'Звонок', en: 'Call in progress' },
  'call.minimize': { ru: 'Свернуть', en: 'Minimise' },
  'call.expand': { ru: 'Развернуть звонок', en: 'Back to the call' },
  'call.output': { ru: 'Вывод звука', en: 'Sound output' },
  'call.speaker': { ru: 'Громкая связь', en: 'Speaker' },
  'call.speaker_on': { ru: 'Громкая связь включена', en: 'Loudspeaker is on' },
  'call.speaker_off': { ru: 'Громкая связь выключена', en: 'Loudspeaker is off' },
  'call.outputHint': { ru: 'Выберите устройство для звука в настройках системы', en: 'Choose where the sound goes in your system’s settings' },

  'set.tab.calls': { ru: 'Звонки', en: 'Calls' },
  'set.calls': { ru: 'Разрешить аудиозвонки', en: 'Allow audio calls' },
  'set.callsHint': {
    ru: 'Люди, с которыми вы переписываетесь, смогут вам звонить, а вы им', en: 'People you write with can call you, and you can call them',
  },
  'set.bgcalls': { ru: 'Когда Zelna свёрнута', en: 'While Zelna is in the background' },
  'set.bgcalls.private': { ru: 'Приватно', en: 'Private' },
  'set.bgcalls.privateHint': { ru: 'Звонок может прийти с задержкой до минуты', en: 'A call may take up to a minute to ring' },
  'set.bgcalls.fast': { ru: 'Быстро', en: 'Fast' },
  'set.bgcalls.fastHint': {
    ru: 'Звонки приходят за секунды, но серверы видят запросы чаще', en: 'Calls ring within seconds, and servers see you ask more often',
  },

  'call.errNoAnswer': { ru: 'Нет ответа', en: 'No answer' },
  'call.errNoMedia': { ru: 'Не удалось передать звук. Попробуйте ещё раз', en: 'No sound came through. Try again' },
  'call.errNoRelay': { ru: 'Нет общего сервера для звонка', en: 'You have no server in common for a call' },
  'call.errGeneric': { ru: 'Звонок не удался. Попробуйте ещё раз', en: 'The call failed. Try again' },
  'call.errBusy': { ru: 'Занято', en: 'Busy' },
  'call.errRejected': { ru: 'Звонок отклонён', en: 'Call declined' },
  'call.errPeerUpdate': { ru: 'У собеседника старая версия: ему нужно обновить Zelna', en: 'They have an old version: they need to update Zelna' },
  'call.errSelfUpdate': { ru: 'Для звонка обновите Zelna', en: 'Update Zelna to call' },
  'call.errMic': { ru: 'Нет доступа к микрофону. Разрешите его в настройках браузера', en: 'No access to the microphone. Allow it in your browser’s settings' },
  'call.integrity': { ru: 'Звонки не загрузились. Проверьте связь и попробуйте ещё раз', en: 'Calls did not load. Check your connection and try again' },
  'call.unsupported': { ru: 'Этот браузер не умеет звонить', en: 'This browser cannot make calls' },
}
