/** What the client says in other words on a phone. */
import type { TextRow, TextTable } from '../base/text.ts'
import { backup } from '../base/texts/backup.ts'
import { android } from '../base/texts/late/android.ts'

/** Each of them takes the words of the other key. */
const INSTEAD = {
  'sec.device_pw_hint': 'sec.device_pw_hint_ks',
  'set.notif': 'set.notif_phone',
  'notif.denied': 'notif.apkDenied',
  'vid.playFail': 'vid.playFailApk',
  'vid.cantPlay': 'vid.cantPlayApk',
  'vid.cantPlayCodec': 'vid.cantPlayCodecApk',
}

/** A copy leaves the phone, and with it the phone's own protection. */
const warned = ({ ru, en }: TextRow): TextRow => {
  const note = android['ks.exportPwNote']!
  return { ru: `${String(ru)} ${String(note.ru)}`, en: `${String(en)} ${String(note.en)}` }
}

export const phoneTexts = (): TextTable => ({
  ...android,
  ...Object.fromEntries(Object.entries(INSTEAD).map(([key, other]) => [key, android[other]!])),
  ...Object.fromEntries(['back.accPwDesc', 'back.setAccPwDesc'].map((key) => [key, warned(backup[key]!)])),
})
