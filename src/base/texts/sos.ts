import type { TextTable } from '../text.ts'

/** The emergency contact, and the alert that the emergency password sends. */
export const sos: TextTable = {
  'set.emergency_contact': { ru: 'Экстренный контакт', en: 'Emergency contact' },
  'set.emergency_contact_hint': {
    ru: 'Адрес доверенного контакта. Когда введён экстренный пароль, ему уходит сообщение, что вас заставили открыть Zelna. Сигнал готовится заранее — он уйдёт даже с заблокированного экрана.',
    en: 'The address of a contact you trust. When the emergency password is entered, they are told that somebody forced you to open Zelna. The alert is prepared in advance — it leaves even from the locked screen.',
  },
  'set.emergency_msg': { ru: 'Экстренное сообщение', en: 'Emergency message' },
  'set.emergency_msg_hint': {
    ru: 'Уйдёт вместе с сигналом тревоги — например, где вас искать или что произошло.',
    en: 'Goes with the alert — for example, where to look for you or what happened.',
  },
  'set.emergency_msg_ph': { ru: 'Сообщение для экстренного контакта…', en: 'Message for the emergency contact…' },
  'sos.offer': {
    ru: 'Экстренный пароль задан. Теперь укажите, кому отправить сигнал тревоги, и напишите сообщение — оно уйдёт этому контакту, если вас заставят открыть приложение.',
    en: 'The emergency password is set. Now say who gets the alert, and write a message — it goes to this contact if you are forced to open the app.',
  },
  'sos.gate': {
    ru: 'Контакт уже задан. Чтобы увидеть или изменить его, введите ваш пароль от Zelna.',
    en: 'A contact is set. To see or change it, enter your Zelna password.',
  },
  'sos.enterAddr': { ru: 'укажите адрес', en: 'enter an address' },
  'sos.preparing': { ru: 'готовим сигнал тревоги…', en: 'preparing the alert…' },
  'sos.needFull': {
    ru: 'Нужен полный адрес контакта: на короткий адрес сигнал тревоги не доставить.',
    en: 'The contact\'s full address is needed: an alert can\'t be delivered to a short address.',
  },
  'sos.nameGiven': {
    ru: 'Здесь нужен адрес, а не имя. Найдите {name} в поиске и добавьте в контакты — тогда этого человека можно будет выбрать из списка.',
    en: 'An address is needed here, not a name. Look up {name} in the search and add them: then you can pick them from the list.',
  },
  'sos.errNotFound': {
    ru: 'Серверы пока не знают ключей этого контакта. Попросите его открыть Zelna и попробуйте ещё раз.',
    en: 'The servers don’t know this contact’s keys yet. Ask them to open Zelna, and try again.',
  },
  'sos.errOffline': {
    ru: 'Нет связи с серверами. Попробуйте ещё раз, когда она появится.',
    en: 'No server is reachable. Try again once you are connected.',
  },
  'sos.errPrepare': { ru: 'Не удалось подготовить сигнал тревоги.', en: 'The alert could not be prepared.' },
  'sos.errNoDevKey': {
    ru: 'Сигнал тревоги негде сохранить: браузер не даёт доступа к ключу этого устройства.',
    en: 'The alert can’t be stored: the browser gives no access to this device’s key.',
  },
  'sos.rebound': {
    ru: 'Сигнал тревоги теперь уходит на полный адрес контакта — он снова дойдёт.',
    en: 'Your emergency alert now uses the contact\'s full address — it will arrive again.',
  },

  // How things stand
  'sos.notConfigured': { ru: 'Не настроен.', en: 'Not configured.' },
  'sos.configured': { ru: '✓ Контакт задан. Сигнал тревоги готов.', en: '✓ Contact set. Your alert is ready.' },
  'sos.pendingState': {
    ru: '⏳ Сигнал тревоги обновится, когда появится связь с сервером.',
    en: '⏳ The alert will be updated once a server is reachable.',
  },
  'sos.moved': {
    ru: 'Адрес экстренного контакта больше не действует. Напишите этому человеку: после ответа сигнал тревоги снова будет готов.',
    en: 'The address of your emergency contact no longer works. Write to them: once they answer, your alert is ready again.',
  },
  'sos.stuckState': { ru: '⚠ Сигнал тревоги пока не дойдёт:', en: '⚠ The alert won\'t arrive yet:' },
  'sos.legacyState': {
    ru: '⚠ Сигнал тревоги не дойдёт: нужен полный адрес контакта.',
    en: '⚠ The alert will not arrive: the contact\'s full address is needed.',
  },
  'sos.keyErr': {
    ru: '⚠ Адрес контакта и экстренное сообщение не открываются этим ключом — задайте экстренный контакт заново.',
    en: '⚠ The contact address and the duress text do not open with this key — set the emergency contact again.',
  },
  'sos.legacyWarn': {
    ru: 'Экстренный контакт задан коротким адресом, а на него сигнал тревоги больше не доставить. Попросите у контакта полный адрес, вставьте его в поле ниже и нажмите «Сохранить». До тех пор сигнал не уйдёт никому.',
    en: 'Your emergency contact is set by a short address, and an alert can no longer be delivered to it. Ask the contact for their full address, paste it into the field below and tap «Save». Until then the alert goes nowhere.',
  },

  // The strip above the chats
  'sos.legacyFix': { ru: 'Исправить', en: 'Fix' },
  'sos.legacyBar': {
    ru: 'Сигнал тревоги не дойдёт до экстренного контакта: нужен его полный адрес.',
    en: 'Your emergency alert will not reach your emergency contact: their full address is needed.',
  },
  'sos.stuckBar': { ru: 'Сигнал тревоги пока не дойдёт:', en: 'Your emergency alert won\'t arrive yet:' },
  'sos.pendingBar': {
    ru: 'Сигнал тревоги ещё не готов: он обновится, когда появится связь с сервером.',
    en: 'Your emergency alert is not ready yet: it will be updated once a server is reachable.',
  },
  'sos.railWarn': { ru: '⚠ Сигнал тревоги не дойдёт', en: '⚠ Emergency alert won\'t arrive' },
}
