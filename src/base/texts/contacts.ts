import type { TextTable } from '../text.ts'

/** Finding people and being found: the own address, adding, one contact's sheet, invitations. */
export const contacts: TextTable = {
  // The own address
  'profile.first': { ru: 'Добро пожаловать', en: 'Welcome' },
  'profile.firstBody': {
    ru: 'Это ваш адрес. Отправьте его другу, и он сможет вам написать. Ни телефона, ни почты для этого не нужно.',
    en: 'This is your address. Send it to a friend, and they can write to you. No phone number, no e-mail.',
  },
  'profile.my_addr': { ru: 'Мой адрес', en: 'My address' },
  'profile.copy': { ru: 'Скопировать', en: 'Copy' },
  'profile.friendBody': { ru: 'Друг уже прислал вам свой адрес?', en: 'Did a friend send you theirs?' },
  'toast.copied': { ru: 'Скопировано', en: 'Copied' },
  'profile.share_qr': { ru: 'Поделиться', en: 'Share' },
  'profile.qr_copied': { ru: 'Картинка с кодом скопирована', en: 'Code copied as a picture' },
  'profile.qr_saved': { ru: 'Картинка с кодом сохранена', en: 'Code saved as a picture' },
  'contact.selectManually': { ru: 'выделите адрес вручную', en: 'select the address manually' },

  // Codes
  'qr.code': { ru: 'QR-код с адресом', en: 'QR code with the address' },
  'qr.forCamera': { ru: 'QR для камеры', en: 'QR for the camera' },
  'qr.cardHint': { ru: 'Наведите на код камеру другого устройства. Нажмите на него, чтобы увеличить.', en: 'Point another device’s camera at the code. Press it to enlarge.' },
  'qr.tap_close': { ru: 'Нажмите, чтобы закрыть', en: 'Tap to close' },
  'qr.copy': { ru: 'Скопировать', en: 'Copy' },
  'qr.unavailable': { ru: 'QR недоступен', en: 'QR unavailable' },
  'qr.tooLong': { ru: 'слишком длинно для одного QR — нажмите «Скопировать»', en: 'too long for a single QR — use «Copy»' },
  'unlock.loading': { ru: 'загрузка…', en: 'loading…' },
  'copy.done': { ru: 'Скопировано', en: 'Copied' },
  'scan.notCard': { ru: 'В этом коде нет адреса Zelna', en: 'This code holds no Zelna address' },
  'scan.noQr': {
    ru: 'На картинке не нашлось QR-кода. Попробуйте снимок крупнее и ровнее.', en: 'No QR code found in this picture. Try a larger, straighter shot.',
  },
  'scan.openFail': { ru: 'Картинка не открывается', en: 'This picture cannot be opened' },
  'scan.readFail': { ru: 'Не удалось прочитать картинку', en: 'The picture could not be read' },

  // Adding
  'add.address': { ru: 'Адрес или ссылка', en: 'Address or link' },
  'add.hint': { ru: 'Друг найдёт свой адрес у себя в профиле.', en: 'Your friend can find their address in their profile.' },
  'add.paste': { ru: 'Вставить', en: 'Paste' },
  'add.live.ok': { ru: 'можно добавить', en: 'ready to add' },
  'add.live.known': { ru: 'уже в ваших контактах', en: 'already among your contacts' },
  'add.live.noQueue': {
    ru: 'адрес неполный: попросите друга скопировать его из профиля целиком',
    en: 'this address is incomplete: ask your friend to copy all of it from their profile',
  },
  'add.live.hint': { ru: 'Вставьте адрес целиком, он длинный', en: 'Paste the whole address, it is a long one' },
  'add.type.queue': { ru: 'полный адрес', en: 'full address' },
  'add.type.ext': { ru: 'полный адрес с ключами', en: 'full address with keys' },
  'add.needQueue': {
    ru: 'По этому адресу нельзя написать первым. Попросите друга скопировать адрес из профиля целиком.',
    en: 'Nobody can write first to this address. Ask your friend to copy the whole address from their profile.',
  },
  'add.updated': { ru: 'Контакт сохранён', en: 'Contact saved' },
  'add.unblocked': { ru: 'Контакт больше не игнорируется', en: 'You no longer ignore this contact' },
  'addr.ownAddr': { ru: 'это ваш собственный адрес', en: 'that’s your own address' },
  'addr.notContact': { ru: 'Это адрес канала — нужен адрес контакта', en: 'This is a channel address — a contact address is needed' },

  // One person's sheet
  'contact.title': { ru: 'Контакт', en: 'Contact' },
  'contact.defaultName': { ru: 'контакт', en: 'contact' },
  'contact.quoted': { ru: '«{name}»', en: '“{name}”' },
  'contact.name': { ru: 'Имя', en: 'Name' },
  'contact.name_ph': { ru: 'Имя контакта', en: 'Contact name' },
  'contact.bot': { ru: 'Бот', en: 'Bot' },
  'contact.addr_cap': { ru: 'Адрес контакта', en: 'Contact address' },
  'contact.blockToggleBlock': { ru: 'Игнорировать контакт', en: 'Ignore contact' },
  'contact.blockToggleUnblock': { ru: 'Не игнорировать контакт', en: 'Unblock contact' },
  'contact.share': { ru: 'Поделиться контактом', en: 'Share contact' },
  'contact.clear': { ru: 'Очистить переписку', en: 'Clear chat' },
  'contact.delete': { ru: 'Удалить контакт', en: 'Delete contact' },
  'copy.manual': { ru: 'выделите и скопируйте вручную', en: 'select and copy it by hand' },
  'cf.blockContact': {
    ru: 'Игнорировать {name}? Новые сообщения от этого контакта не придут, и он об этом не узнает.',
    en: 'Ignore {name}? Their messages will no longer reach you, and they will not be told.',
  },
  'chat.clearConfirm': {
    ru: 'Очистить переписку на этом устройстве ({name})? Вернуть её будет нельзя.',
    en: 'Clear the chat on this device ({name})? This cannot be undone.',
  },
  'toast.chatCleared': { ru: 'Переписка очищена', en: 'Chat cleared' },
  'toast.clearUnproven': {
    ru: 'Переписка очищена, но старые сообщения ещё лежат в хранилище: оно не отвечает. Zelna удалит их, как только сможет.',
    en: 'Chat cleared, but older messages are still in the storage, which does not answer. Zelna deletes them as soon as it can.',
  },
  'toast.pinned': { ru: 'Чат закреплён', en: 'Chat pinned' },
  'toast.unpinned': { ru: 'Чат откреплён', en: 'Chat unpinned' },
  'toast.muted': { ru: 'Без звука', en: 'Muted' },
  'toast.unmuted': { ru: 'Звук включён', en: 'Unmuted' },

  // Deleting
  'del.title': { ru: 'Удалить контакт?', en: 'Delete contact?' },
  'del.choice_prompt': {
    ru: 'С этого устройства исчезнут {name} и вся переписка. Вернуть их будет нельзя.',
    en: 'Deletes {name} and the whole chat from this device. It cannot be undone.',
  },
  'saved.peerDeleted': {
    ru: 'Собеседник удалил вашу переписку на обоих устройствах, вместе с файлами.',
    en: 'Somebody deleted your chat on both devices, with its files.',
  },
  'saved.linksGone': {
    ru: 'Вы открыли копию аккаунта. Ссылки и приглашения, созданные позже неё, никуда не ведут: создайте их заново. Те, кого вы с тех пор стали игнорировать, снова могут вам писать. Если у вас был экстренный пароль, задайте заново и его.',
    en: 'You opened a copy of your account. Links and invitations made after that copy lead nowhere: make them again. Whoever you ignored since then can write to you again. If you had an emergency password, set it again, too.',
  },
  'del.ignored': {
    ru: 'Вы игнорируете этот контакт. После удаления он снова сможет вам писать. Чтобы он не мог, оставьте его в списке.',
    en: 'You’re ignoring this contact. Once deleted, they can write to you again. To keep them away, leave them in the list.',
  },
  'del.local': { ru: '🗑 Удалить только у меня', en: '🗑 Delete only here' },
  'del.both': { ru: '🔥 Удалить у обоих', en: '🔥 Delete on both sides' },
  'del.both_warn': {
    ru: 'Zelna попросит устройство собеседника стереть переписку. Подтверждения не будет, а сделанные копии останутся.',
    en: 'Zelna will ask the other device to erase the chat too. There is no confirmation, and copies already made stay.',
  },
  'del.no_session': {
    ru: 'Удалить у обоих нельзя: вы с этим контактом ещё не переписывались.',
    en: 'Deleting on both sides is not possible: the two of you have not exchanged messages yet.',
  },
  'al.delQueued': {
    ru: 'Контакт удалён. Собеседнику отправлена просьба стереть переписку.',
    en: 'Contact deleted. The other person has been asked to erase the chat.',
  },
  'al.delUnsent': {
    ru: 'Контакт удалён здесь. Просьбу отправить не удалось: у собеседника переписка осталась.',
    en: 'Contact deleted here. The request could not be sent: the other person still has the chat.',
  },

  // Links for people without an account
  'wl.share': { ru: 'WEB-ссылка', en: 'Web link' },
  'wl.mine': { ru: 'Мои ссылки', en: 'My links' },
  'wl.profileHint': {
    ru: 'По WEB-ссылке вам может написать любой, даже без Zelna: ссылка откроет веб-клиент и предложит добавить вас. Любую ссылку можно отозвать.',
    en: 'With a web link anybody can write to you, even without Zelna: it opens the web client and offers to add you. You can revoke any link.',
  },
  'wl.title': { ru: 'Ссылки-приглашения', en: 'Invitation links' },
  'wl.hint': {
    ru: 'Каждая ссылка — отдельная очередь доставки с защитой от спама.', en: 'Each link is a delivery queue of its own, guarded against spam.',
  },
  'wl.defaultName': { ru: 'Без названия', en: 'Unnamed' },
  'wl.namePh': { ru: 'Для кого или где', en: 'For whom, or where' },
  'wl.create': { ru: 'Создать', en: 'Create' },
  'wl.empty': { ru: 'Ссылок пока нет. Создайте первую, например для визитки или соцсети.', en: 'No links yet. Make the first one, say for a business card or a profile page.' },
  'wl.came': {
    ru: { one: 'Пришёл {n} человек', few: 'Пришли {n} человека', many: 'Пришло {n} человек' },
    en: { one: '{n} person came', other: '{n} people came' },
  },
  'wl.nobody': { ru: 'По этой ссылке ещё никто не написал.', en: 'Nobody has written through this link yet.' },
  'wl.notAdded': { ru: 'не в контактах', en: 'not in contacts' },
  'wl.shareBtn': { ru: 'Поделиться', en: 'Share' },
  'wl.shareText': { ru: 'Напишите мне в Zelna', en: 'Write to me on Zelna' },
  'wl.copy': { ru: 'Скопировать', en: 'Copy' },
  'wl.copied': { ru: 'Ссылка скопирована', en: 'Link copied' },
  'wl.revoke': { ru: 'Отозвать', en: 'Revoke' },
  'wl.revokeConfirm': {
    ru: 'Отозвать ссылку «{name}»? Новые люди по ней уже не напишут. Те, с кем вы переписываетесь, останутся.',
    en: 'Revoke the link “{name}”? Nobody new can write through it any more. The people you already talk to stay.',
  },
  'wl.revoked': { ru: 'Ссылка отозвана', en: 'Link revoked' },
  'wl.cameVia': { ru: 'Написал(а) вам по ссылке «{name}»', en: 'Wrote to you through your link “{name}”' },
  'wl.cameViaLink': { ru: 'Написал(а) вам по вашей ссылке', en: 'Wrote to you through your link' },
  'profile.invites_sect': { ru: 'Личные приглашения', en: 'Personal invites' },
  'profile.show_qr': { ru: 'Показать QR', en: 'Show QR code' },
  'profile.new_invite_btn': { ru: '＋ Личное приглашение', en: '＋ Personal invite' },
  'profile.ext_card': { ru: 'Адрес со встроенным ключом', en: 'Address with its key inside' },
  'profile.ext_card_title': {
    ru: 'Длиннее, зато первое сообщение не спрашивает ключ у сервера',
    en: 'Longer, but a first message asks no server for the key',
  },
  'inv.perContactHint': {
    ru: 'Адрес для одного человека. Его можно отозвать, не меняя остальных.',
    en: 'An address for one person. You can take it back and keep all others.',
  },
  'inv.copyTitle': { ru: 'Скопировать', en: 'Copy' },
  'inv.whoPrompt': { ru: 'Для кого это приглашение?', en: 'Who is this invite for?' },
  'inv.defaultName': { ru: 'приглашение', en: 'invite' },
  'inv.qrTitle': { ru: 'Личное приглашение', en: 'Personal invite' },
  'inv.qrTitleNamed': { ru: 'Приглашение: {name}', en: 'Invite for {name}' },
  'inv.revoke': { ru: 'Отозвать', en: 'Revoke' },
  'inv.revokeConfirm': {
    ru: 'Отозвать приглашение? Тот, кому вы его дали, не сможет вам написать.',
    en: 'Revoke this invite? The person you gave it to won’t be able to message you.',
  },
  'inv.firstVia': { ru: 'Написал(а) вам по приглашению «{name}»', en: 'Wrote to you through your invite “{name}”' },

  // Coming by such a link
  'migrate.frozenToast': {
    ru: 'Аккаунт перенесён на другое устройство — здесь только чтение', en: 'This account was moved to another device — read-only here',
  },
  'add.subscribe': { ru: 'Подписаться', en: 'Subscribe' },
  'wa.from': { ru: 'Вас приглашают в Zelna', en: 'You are invited to Zelna' },
  'wa.title': { ru: 'Новый контакт', en: 'New contact' },
  'wa.addr': { ru: 'Адрес', en: 'Address' },
  'wa.name': { ru: 'Как сохранить контакт', en: 'Save the contact as' },
  'wa.namePh': { ru: 'Имя', en: 'Name' },
  'wa.unverified': {
    ru: 'Эту ссылку вам точно прислал ваш знакомый? Если сомневаетесь, спросите его.',
    en: 'Did your friend really send you this link? If in doubt, ask.',
  },
  'wa.landingHint': { ru: 'Чтобы написать, нужен аккаунт Zelna.', en: 'To write, you need a Zelna account.' },
  'wa.haveApp': { ru: 'У меня уже есть Zelna', en: 'I already have Zelna' },
  'wa.haveAppHint': { ru: 'Адрес скопирован.', en: 'Address copied.' },
  'wa.continue': { ru: 'Создать аккаунт', en: 'Create an account' },
  'wa.createHere': { ru: 'Создать аккаунт в браузере', en: 'Create an account in this browser' },
  'wa.add': { ru: 'Добавить и написать', en: 'Add and write' },
  'wa.bad': { ru: 'Ссылка повреждена. Попросите прислать её ещё раз.', en: 'This link is damaged. Ask for it again.' },
  'wa.self': { ru: 'Это ваша собственная ссылка', en: 'This is your own link' },
}
