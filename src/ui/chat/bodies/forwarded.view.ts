/**
 * A post that somebody passed on. Its words are the channel's own, its name is only what the sender says: so the card shows the
 * channel's fingerprint, and a lock until the reader vouches for it.
 */
import { markDirty, toast, uiConfirm } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { openConversation, type Body, type Conversation } from '../../../chats/index.ts'
import { follow, takeLatePictures } from '../../../channels/index.ts'
import { openUnifiedAdd } from '../../../contacts/index.view.ts'
import { iconNode, make } from '../../../kit/index.view.ts'
import { isShowable } from '../../../media/index.ts'
import { keyFp } from '../../../net/index.ts'
import { channelKey } from '../../../state/keys.ts'
import { state } from '../../../state/state.ts'
import type { ChannelRecord, MediaRef, Message } from '../../../state/types.ts'
import { blobUrlFor, idbDelFile, INLINE_IMG } from '../../../store/index.ts'
import { mayChange, save } from '../../../vault/index.ts'
import { passText } from '../forward/forward.ts'
import { readable } from '../text/text.view.ts'
import { mediumCard, pictureFrame } from './medium.view.ts'

type Fwd = NonNullable<Message['fwd']>
const NOWHERE: Fwd = { feedId: '' }

const known = ({ feedId }: Fwd): ChannelRecord | undefined => (state.channels[feedId]?.purge ? undefined : state.channels[feedId])
const isConfirmed = ({ feedId }: Fwd): boolean => !!feedId && !!state.confirmedChannels[feedId]

export const forwardedBody: Body = {
  preview: ({ fwd }) => t('prev.channelPost', { name: fwd?.name || t('channelName.fallback') }),
  searched: ({ text }) => text,
  facts: ({ fwd = NOWHERE }) => [!!fwd.late, isConfirmed(fwd), known(fwd)?.name, state.selected !== null && state.contacts[state.selected]?.unknown],
  draw: (m, { chat, time }) => [forwardedCard(m, chat), time({ untracked: true })],
  // It goes on as words of one's own.
  deeds: ({ text }) => (text ? { copy: text, forward: (to) => passText(to, text) } : {}),
  forget({ media }) {
    for (const { blobId } of media ?? []) if (blobId) void idbDelFile(blobId)
  },
}

function forwardedCard(m: Message, { contact }: Conversation): HTMLElement {
  const { fwd = NOWHERE, text, media = [] } = m
  void takeLatePictures(m).catch(() => {})
  const card = make('div', 'fwdcard')
  const head = make('div', 'fwdhdr')
  const name = make('b', 'fwdname')
  name.append(iconNode('channel'), make('bdi', '', fwd.name || t('chan.title')))
  head.append(iconNode('forward'), name, trustMark(fwd))
  card.append(head, fingerprint(fwd))
  if (text) {
    const words = make('div', 'fwdtext text')
    words.dir = 'auto'
    words.append(...readable(m.id, text, (shown) => [document.createTextNode(shown)]))
    card.append(words)
  }
  card.append(...media.map(mediumNode))
  // Whoever wrote first and was not added may send anything: nothing of it opens a channel.
  if (!fwd.mine) card.append(contact?.unknown ? make('div', 'fwdunver', t('fch.unverifiedSender')) : openButton(fwd))
  return card
}

function trustMark(fwd: Fwd): HTMLElement {
  const sure = isConfirmed(fwd)
  const look = `fwdtrust ${sure ? 'ok' : 'unv'}`
  const says = t(sure ? 'fch.srcConfirmed' : 'fch.srcUnconfirmed')
  const mark = sure || fwd.mine ? make('span', look) : make('button', `iconbtn ${look}`)
  mark.title = says
  mark.setAttribute('aria-label', says)
  mark.append(iconNode(sure ? 'check' : 'lock'))
  if (mark instanceof HTMLButtonElement) {
    mark.type = 'button'
    mark.addEventListener('click', (event) => {
      event.stopPropagation()
      void confirmChannelSource(fwd)
    })
  } else {
    mark.setAttribute('role', 'img')
  }
  return mark
}

function fingerprint(fwd: Fwd): HTMLElement {
  const line = make('div', 'fwdfid', `${t('fch.fingerprint')}${keyFp(fwd.signPub ?? '')}`)
  const mine = known(fwd)?.name
  if (mine && fwd.name && mine !== fwd.name) line.append(`  ${t('fch.nameDiffers')}`)
  return line
}

function mediumNode(medium: MediaRef): HTMLElement {
  const { kind, mime, blobId, chunked } = medium
  if (kind !== 0 || chunked || !blobId || !INLINE_IMG.has(mime.toLowerCase())) return mediumCard(medium, chunked ? t('file.openChannel') : '')
  const { frame, image } = pictureFrame(medium)
  void blobUrlFor(blobId, mime).then(async (found) => {
    const url = found && (await isShowable(found)) ? found : undefined
    frame.classList.toggle('pending', !url)
    if (url) image.src = url
    frame.replaceChildren(url ? image : make('span', 'fmeta', t('file.imgUnavailable')))
  })
  return frame
}

function openButton(fwd: Fwd): HTMLElement {
  const button = make('button', 'btn quiet fwdopen', t(!known(fwd) && fwd.sub ? 'fch.subscribeChannel' : 'fch.openChannel'))
  button.type = 'button'
  button.addEventListener('click', (event) => {
    event.stopPropagation()
    openForwardedChannel(fwd)
  })
  return button
}

function openForwardedChannel(fwd: Fwd): void {
  if (known(fwd)) return openConversation(channelKey(fwd.feedId))
  if (fwd.sub && fwd.card && follow(fwd.card) === null) return
  // The sheet says what is wrong with it.
  openUnifiedAdd(fwd.card)
  toast(t('toast.channelLinkPasted'))
}

async function confirmChannelSource(fwd: Fwd): Promise<void> {
  if (!fwd.feedId || isConfirmed(fwd)) return
  if (!mayChange()) return
  if (!(await uiConfirm(t('cf.confirmSource', { name: fwd.name || t('channelName.fallback') }), { ok: t('cf.confirm') }))) return
  state.confirmedChannels[fwd.feedId] = true
  save('confirm-source')
  markDirty('chat')
  toast(t('toast.sourceConfirmed'))
}
