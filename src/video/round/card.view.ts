/** A round note in a conversation. It plays where it stands, one at a time. */
import { t } from '../../base/text.ts'
import { iconButton, make, sign } from '../../kit/index.view.ts'
import type { Message } from '../../state/types.ts'
import { blobUrlFor, fmtDur } from '../../store/index.ts'
import { busy, pauseVoicePlayback } from '../../voice/index.ts'

const rounds = (): HTMLVideoElement[] => [...document.querySelectorAll<HTMLVideoElement>('.vround > video')]

export function pauseOtherVNotes(mine?: HTMLVideoElement): void {
  for (const one of rounds()) if (one !== mine && !one.paused) one.pause()
}

/** The bubble may be painted anew while it plays: the player moves over, and plays on. */
function playerOf(id: string): HTMLVideoElement {
  const there = rounds().find((one) => one.dataset.fid === id)
  if (there) {
    if (!there.paused) queueMicrotask(() => void there.play().catch(() => {}))
    return there
  }
  const player = make('video')
  player.dataset.fid = id
  Object.assign(player, { playsInline: true, preload: 'metadata', disablePictureInPicture: true, disableRemotePlayback: true })
  return player
}

export function renderVideoNoteCard(m: Message): HTMLElement {
  const file = m.file!
  const card = make('div', 'vround')
  const player = playerOf(file.id!)
  const press = (): void => {
    if (busy.recording) return
    if (!player.paused) return player.pause()
    pauseOtherVNotes(player)
    pauseVoicePlayback()
    void player.play().catch(() => {})
  }
  const button = iconButton('play', t('vnote.play'), press)
  button.classList.add('vgo')
  button.dataset.glyph = 'play'
  const sync = (): void => void (button.hidden = !player.paused)
  player.onclick = press
  player.onplay = player.onpause = player.onended = sync
  sync()
  const isSeen = m.who === 'me' ? !!m.read : !!m.expiry
  card.append(player, button, make('span', 'vchip', fmtDur(file.dur ?? 0)))
  if (!isSeen && m.ttlView) card.append(sign('eye', t('vnote.viewOnce'), 'vonce'))
  if (!player.src) void blobUrlFor(file.id!, file.mime).then((url) => {
    if (url) player.src = url
    else card.replaceChildren(make('p', '', t('vnote.unavail')))
  })
  return card
}
