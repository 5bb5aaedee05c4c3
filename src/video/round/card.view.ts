/** A round note in a conversation. It plays where it stands, one at a time. */
import { hush, isRecording, joinAudible } from '../../base/audible.ts'
import { t } from '../../base/text.ts'
import { iconButton, make, sign } from '../../kit/index.view.ts'
import { roundPlayed } from '../../messaging/index.ts'
import type { Message } from '../../state/types.ts'
import { blobUrlFor, fmtDur } from '../../store/index.ts'

const rounds = (): HTMLVideoElement[] => [...document.querySelectorAll<HTMLVideoElement>('.vround > video')]
const playing = (): HTMLVideoElement | undefined => rounds().find(({ paused }) => !paused)
const round = joinAudible({ rest: () => playing()?.pause(), plays: () => playing()?.dataset.fid })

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
    if (isRecording()) return
    if (!player.paused) return player.pause()
    playing()?.pause()
    hush(round)
    void player.play().catch(() => {})
  }
  const button = iconButton('play', t('vnote.play'), press)
  button.classList.add('vgo')
  button.dataset.glyph = 'play'
  const sync = (): void => void (button.hidden = !player.paused)
  const say = (key: string): void => {
    card.classList.add('unseen')
    card.replaceChildren(make('p', '', t(key)))
  }
  player.onclick = press
  player.onplay = player.onpause = player.onended = sync
  player.onplaying = () => {
    roundPlayed(file.id!)
    if (m.who === 'them') card.querySelector('.vonce')?.remove()
  }
  player.onerror = () => say('vnote.cantPlay')
  // Some engines play the sound of a film whose pictures they cannot read.
  player.onloadedmetadata = () => void (player.videoWidth || say('vnote.cantPlay'))
  sync()
  card.append(player, button, make('span', 'vchip', fmtDur(file.dur ?? 0)))
  if (m.who === 'me' ? m.ttlView && !m.read : m.playMs) card.append(sign('eye', t('vnote.viewOnce'), 'vonce'))
  if (!player.src) void blobUrlFor(file.id!, file.mime).then((url) => {
    if (url) player.src = url
    else say('vnote.unavail')
  })
  return card
}
