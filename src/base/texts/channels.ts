/*
 * Supplies the Russian and English wording for channels, from founding or following one, through
 * publishing and restoring posts, to confirming the source of a post that was passed on. The code
 * is one constant object and runs no logic: a caller finds an entry by its flat dotted key, takes
 * the `ru` or `en` side, and puts values where names stand in braces. A side is either one string
 * or, where English needs a singular and a plural, an object with `one` and `other`. The import is
 * type-only, so it checks the shape of the table and leaves nothing behind at run time.
 */
import type { TextTable } from '../text.ts'

/**
 * Keys are plain strings, so renaming one means changing its users too; prefixes vary (`chan.`,
 * `fch.`, `toast.`, `file.`), so search by the full key. Both languages of an entry must keep the
 * same placeholder names, as `{n}` and `{m}` in `chan.restoreDone`. Russian counts put the number
 * after a colon, which avoids case endings: for 5, `chan.subsN` reads “подписчиков: ~5”, while
 * English takes `other`, “~5 subscribers”, and for 1 takes `one`, “~1 subscriber”. The limits 12
 * and 8192 are written into the sentences, so a changed limit needs both languages edited.
 * `fch.fingerprint` ends in a space so that text can follow it directly.
 */
export const channels: TextTable = {
  'chan.title': { ru: 'Канал', en: 'Channel' },

  // Founding one, and following one
  'chan.new_title': { ru: 'Новый канал', en: 'New channel' },
  'create.channelSub': { ru: 'Вы пишете, подписчики читают', en: 'You post, subscribers read' },
  'chan.errNotLink': { ru: 'Это не ссылка на канал', en: 'This is not a channel link' },
  'chan.errLocator': {
    ru: 'По этой ссылке канал можно узнать, но не прочитать. Попросите у владельца полную ссылку.',
    en: 'This link names a channel but cannot open it. Ask its owner for the full link.',
  },
  'add.live.channel': { ru: 'Канал «{name}»', en: 'Channel “{name}”' },
  'toast.subscribed': { ru: 'Вы подписаны', en: 'You are subscribed' },
  'toast.unsubscribed': { ru: 'Вы отписались', en: 'You unsubscribed' },

  // The list and the channel itself
  'chan.yoursHdr': { ru: 'Ваш канал', en: 'Your channel' },
  'chan.ownBadge': { ru: 'ваш', en: 'yours' },
  'chan.subsN': { ru: 'подписчиков: ~{n}', en: { one: '~{n} subscriber', other: '~{n} subscribers' } },
  'chan.queuedN': { ru: 'в очереди: {n}', en: '{n} queued' },
  'chan.noneHint': {
    ru: 'Каналов пока нет. Нажмите «+», чтобы создать канал или подписаться.', en: 'No channels yet. Press “+” to create a channel or subscribe.',
  },
  'chan.clear': { ru: 'Удалить загруженные посты', en: 'Remove loaded posts' },
  'chan.noPosts': { ru: 'Постов ещё нет', en: 'No posts yet' },
  'chan.inviteReaders': { ru: 'Пригласить читателей', en: 'Invite readers' },
  'chan.noPostsOwner': { ru: 'Постов пока нет. Напишите первый.', en: 'No posts yet. Write the first one.' },
  'chan.empty': { ru: 'Здесь пока ничего нет.', en: 'Nothing here yet.' },
  'chan.chainBroken': {
    ru: '⚠ Возможно, этот сервер показывает не все посты. Попробуйте другой.', en: '⚠ This server may not be showing all posts. Try another one.',
  },
  'toast.cacheCleared': { ru: 'Загруженные посты удалены с устройства', en: 'Loaded posts removed from this device' },

  // Publishing
  'chan.queueFull': { ru: 'Очередь постов заполнена — дождитесь соединения', en: 'Channel send queue is full — wait for a connection' },
  'chan.queueLeaves': { ru: 'Прежние посты ещё отправляются — попробуйте чуть позже', en: 'Earlier posts are still leaving — try again in a moment' },
  'chan.repostWithout': {
    ru: 'На устройстве больше нет вложений: {n}. Опубликовать без них?',
    en: { one: '{n} attachment is no longer on this device. Post without it?', other: '{n} attachments are no longer on this device. Post without them?' },
  },
  'chan.repostGone': { ru: 'Вложения больше нет на этом устройстве', en: 'The attachment is no longer on this device' },
  'chan.clearOwn': {
    ru: 'Убрать загруженные посты? Серверы отдадут только те, которые у них сохранились.',
    en: 'Remove the loaded posts? Relays give back only those that they still have.',
  },
  'chan.loadedToday': { ru: 'Загружено сегодня', en: 'Loaded today' },
  'chan.loadedOn': { ru: 'Загружено: {day}', en: 'Loaded: {day}' },
  'chan.ended': { ru: 'Владелец закрыл этот канал. Новых постов не будет.', en: 'The owner has ended this channel. There will be no new posts.' },
  'chan.endedShort': { ru: 'канал закрыт', en: 'ended' },
  'chan.endedRemove': { ru: 'Убрать канал', en: 'Remove the channel' },
  'chan.postGone': { ru: 'Этого поста больше нет ни на одном сервере', en: 'This post is on no server any more' },
  'chan.restoreGone': {
    ru: 'Не восстановить постов: {n}. Их можно опубликовать снова; у кого они сохранились, увидит их дважды.',
    en: {
      one: '{n} post cannot be restored. You can post it again; readers who still have it will see it twice.',
      other: '{n} posts cannot be restored. You can post them again; readers who still have them will see them twice.',
    },
  },
  'chan.tooManyFiles': { ru: 'В одном посте не больше 12 файлов', en: 'A post takes up to 12 files' },
  'chan.preparing': { ru: 'Готовится…', en: 'Being prepared…' },
  'chan.postSendFail': { ru: 'Не удалось отправить пост', en: 'Couldn’t send the post' },
  'chan.postSavedLocal': { ru: 'Пост сохранён — уйдёт, когда появится соединение', en: 'Post saved locally — will send when connected' },
  'chan.textTooLong': { ru: 'Пост слишком длинный: не больше 8192 знаков', en: 'The post is too long: 8192 characters at most' },
  'ch.resyncFail': {
    ru: 'Нет связи с серверами — не удалось сверить канал, попробуйте позже', en: 'No relay connection — couldn’t sync the channel, try again later',
  },
  'upd.preparing': { ru: 'Идёт подготовка обновления', en: 'An update is being prepared' },
  'chan.postLost': { ru: 'Не отправлено: пост нужно опубликовать заново', en: 'Not sent: this post has to be published again' },
  'chan.postStuck': { ru: 'Не отправлено — серверы не принимают пост', en: 'Not sent — relays are not accepting the post' },
  'chan.mediaGone': { ru: 'Вложения больше нет ни на одном сервере', en: 'Attachment is no longer stored on any relay' },
  'chan.repost': { ru: 'Опубликовать снова', en: 'Post again' },

  // Media
  'file.loading': { ru: 'Загрузка…', en: 'Loading…' },
  'file.imgRetry': { ru: 'Фото недоступно — нажмите, чтобы повторить', en: 'Image unavailable — tap to retry' },
  'file.imgGone': { ru: 'Фото нет ни на одном сервере — нажмите, чтобы проверить снова', en: 'Image is on no relay — tap to check again' },
  'file.unavailable': { ru: 'Файл повреждён и недоступен', en: 'File damaged and unavailable' },

  // The menu of a channel
  'chan.menu': { ru: 'Меню канала', en: 'Channel menu' },
  'chan.restore': { ru: 'Восстановить на серверах', en: 'Restore channel on relays' },
  'toast.channelDeleted': { ru: 'Канал удалён', en: 'Channel deleted' },
  'chan.deleteLater': {
    ru: 'Канал удалён здесь. С серверов он исчезнет, когда появится соединение.', en: 'Channel deleted here. It leaves the servers once you are connected.',
  },

  // Its picture
  'toast.avatarUpdated': { ru: 'Аватар обновлён', en: 'Picture updated' },
  'chan.avatarQueued': { ru: 'Аватар обновится, когда появится соединение', en: 'Avatar will update when connected' },

  // Giving relays back what they lost
  'chan.healHint': { ru: 'На серверах не хватает части постов этого канала', en: 'Relays are missing some of this channel’s posts' },
  'chan.restoreRun': { ru: 'Проверяем серверы…', en: 'Checking relays…' },
  'chan.restoreDone': { ru: 'Восстановлено: {n}, серверов: {m}', en: 'Restored {n} items on {m} relays' },
  'chan.restoreNone': { ru: 'Все серверы уже хранят ваш канал', en: 'Every relay already holds your channel' },
  'chan.restoreMediaLost': { ru: 'Вложений не восстановить: {k} — опубликуйте их снова', en: '{k} attachments can’t be restored — post them again' },
  'chan.avatarRestored': { ru: 'Аватар канала восстановлен на серверах', en: 'Channel avatar restored on relays' },
  'chan.avatarRepub': { ru: 'Аватар канала опубликован снова', en: 'Channel avatar re-published' },
  'chan.avatarRepick': { ru: 'Аватара канала нет на этом устройстве — задайте его снова', en: 'Channel avatar isn’t on this device — set it again' },

  // A post that somebody passed on
  'fch.srcConfirmed': { ru: 'Вы подтвердили источник', en: 'Source confirmed by you' },
  'fch.srcUnconfirmed': {
    ru: 'Источник не подтверждён. Zelna не проверяет каналы, доверять ли ему, решаете вы. Нажмите, чтобы подтвердить',
    en: 'Source not confirmed. Zelna doesn’t check channels, so it’s up to you whether to trust it. Tap to confirm',
  },
  'fch.fingerprint': { ru: 'отпечаток ', en: 'fingerprint ' },
  'fch.nameDiffers': { ru: 'у вас он под другим именем', en: 'you know it by another name' },
  'fch.unverifiedSender': {
    ru: 'Отправитель не проверен. Добавьте его в контакты, чтобы открыть канал.', en: 'Unverified sender. Add them to contacts to open the channel.',
  },
  'fch.openChannel': { ru: 'Открыть канал', en: 'Open channel' },
  'fch.subscribeChannel': { ru: 'Подписаться на канал', en: 'Subscribe to channel' },
  'cf.confirmSource': {
    ru: 'Это правда канал «{name}»? Сверьте отпечаток с его владельцем, прежде чем подтвердить.',
    en: 'Is this really “{name}”? Compare the fingerprint with its owner before you confirm.',
  },
  'cf.confirm': { ru: 'Подтвердить', en: 'Confirm' },
  'toast.sourceConfirmed': { ru: 'Источник подтверждён', en: 'Source confirmed' },
  'toast.channelLinkPasted': { ru: 'Ссылка на канал вставлена', en: 'The channel’s link is filled in' },
  'file.openChannel': { ru: 'Откройте канал, чтобы скачать', en: 'Open the channel to get it' },
  'chan.new_name_ph': { ru: 'напр. Новости', en: 'e.g. News' },
  'chan.new_hint': {
    ru: 'Название — это просто ярлык, как у контактов. Одинаковые имена бывают у разных каналов: отличает их адрес и подпись, а не название.',
    en: 'The name is just a label, as with contacts. Different channels can have the same name: their address and signature tell them apart.',
  },
  'chan.new_work': {
    ru: 'Создание займёт несколько секунд: устройство решает задачу, которую серверы требуют против спама.',
    en: 'Creating takes a few seconds: your device solves a task that servers ask for against spam.',
  },
  'chan.new_working': { ru: 'Создаём канал…', en: 'Creating the channel…' },
  'chan.enterName': { ru: 'Введите название', en: 'Enter a name' },
  'chan.createFail': { ru: 'Не удалось создать канал', en: 'Couldn’t create the channel' },
  'chan.invite': { ru: 'Пригласить', en: 'Invite' },
  'chan.inviteHint': { ru: 'Кто получит эту ссылку, сможет читать канал.', en: 'Whoever gets this link can read the channel.' },
  'chan.copyLink': { ru: 'Скопировать ссылку', en: 'Copy link' },
  'chan.share': { ru: 'Отправить в чат', en: 'Share to a chat' },
  'chan.set_avatar': { ru: 'Задать аватар', en: 'Set the picture' },
  'chan.delete': { ru: 'Удалить канал', en: 'Delete channel' },
  'chan.deleteConfirm': {
    ru: 'Удалить канал для всех? Это необратимо. Читатели узнают, что канал закрыт, но сохранят то, что уже загрузили.',
    en: 'Delete the channel for everyone? This is irreversible. Readers are told that it has ended, and keep what they have loaded.',
  },
  'chan.unsubscribe': { ru: 'Отписаться', en: 'Unsubscribe' },
  'chan.unsubConfirm': { ru: 'Отписаться от «{name}»?', en: 'Unsubscribe from “{name}”?' },
}
