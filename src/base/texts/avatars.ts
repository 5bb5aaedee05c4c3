import type { TextTable } from '../text.ts'

/** Pictures of people: one's own, who sees it, and those of others. */
export const avatars: TextTable = {
  'av.title': { ru: 'Фото профиля', en: 'Profile photo' },
  'av.choose': { ru: 'Выбрать фото', en: 'Choose a photo' },
  'av.change': { ru: 'Сменить фото', en: 'Change the photo' },
  'av.remove': { ru: 'Удалить фото', en: 'Delete the photo' },
  'av.removeConfirm': {
    ru: 'Удалить ваше фото? У контактов оно исчезнет, когда они в следующий раз будут в сети.',
    en: 'Delete your photo? It disappears for your contacts when they are next online.',
  },
  'av.keptWhileInvisible': { ru: 'Пока вы невидимы, оно остаётся у них.', en: 'While you are invisible, they keep it.' },
  'av.updated': { ru: 'Фото обновлено', en: 'Photo updated' },
  'av.removed': { ru: 'Фото удалено', en: 'Photo deleted' },
  'av.notHere': {
    ru: 'На этом устройстве вашего фото нет. Выберите его ещё раз.', en: 'Your photo is not on this device. Choose it again.',
  },
  'av.invisibleNote': {
    ru: 'Пока вы невидимы, фото не отправляется.', en: 'While you are invisible, your photo goes to nobody.',
  },

  // Who sees it
  'av.who': { ru: 'Кто видит фото', en: 'Who sees the photo' },
  'av.who.contacts': { ru: 'Мои контакты', en: 'My contacts' },
  'av.who.nobody': { ru: 'Никто', en: 'Nobody' },
  'av.whoHint': {
    ru: 'Фото видят только те, кого вы добавили сами. Оно идёт каждому напрямую и зашифрованным: серверы его не видят.',
    en: 'Only people whom you added see it. It goes to each of them directly and encrypted: servers never see it.',
  },
  'av.audience': {
    ru: { one: 'Видит {n} человек', few: 'Видят {n} человека', many: 'Видят {n} человек' },
    en: { one: 'Seen by {n} person', other: 'Seen by {n} people' },
  },
  'av.audienceNone': { ru: 'Контактов пока нет', en: 'You have no contacts yet' },
  'av.audienceHint': {
    ru: 'Снимите отметку, и человек больше не увидит фото. Изменить это можно и в карточке контакта.',
    en: 'Untick somebody, and they no longer see the photo. You can change this in their contact card too.',
  },
  'av.note': {
    ru: 'У каждого, кто видит фото, хранится копия. Она меняется или стирается, когда его приложение в следующий раз в сети, но снимок экрана останется. '
      + 'По лицу человека можно найти: если вы здесь анонимно, выберите картинку без лица.',
    en: 'Everybody who sees the photo keeps a copy. It is replaced or erased when their app is next online, but a screenshot stays. '
      + 'Faces can be searched for: if you are here anonymously, choose a picture without one.',
  },

  // Choosing the part that shows
  'av.crop.title': { ru: 'Кадрирование', en: 'Crop the photo' },
  'av.crop.hint': { ru: 'Сдвиньте и увеличьте: видно будет то, что в круге', en: 'Move and zoom: what is in the circle will show' },
  'av.crop.zoom': { ru: 'Масштаб', en: 'Zoom' },
  'av.set': { ru: 'Установить', en: 'Set' },
  'av.processing': { ru: 'Обработка…', en: 'Processing…' },
  'av.tooBig': {
    ru: 'Фото слишком подробное. Увеличьте его, чтобы в круг попало меньше деталей', en: 'The photo has too much detail. Zoom in, so that less of it shows',
  },
  'img.procFail': { ru: 'Не удалось обработать изображение', en: 'Couldn’t process the image' },
  'img.avatarFail': { ru: 'Не удалось поставить фото профиля', en: 'Couldn’t set the avatar' },
  'img.rfp': {
    ru: 'Защита браузера от слежки мешает обработке изображений. Загрузите маленькую квадратную картинку (до ~20 КБ): она будет взята как есть.',
    en: 'Your browser\'s anti-tracking blocks image processing. Upload a small square image (up to ~20 KB) and it\'ll be used as-is.',
  },
  'lb.zoomIn': { ru: 'Увеличить', en: 'Zoom in' },
  'lb.zoomOut': { ru: 'Уменьшить', en: 'Zoom out' },

  // In the card of a contact
  'ct.av.share': { ru: 'Показывать моё фото', en: 'Show them my photo' },
  'ct.av.hide': { ru: 'Скрыть фото собеседника', en: 'Hide their photo' },
  'ct.av.needAdd': { ru: 'Добавьте в контакты, чтобы обменяться фото профиля', en: 'Add them to your contacts to exchange profile photos' },
}
