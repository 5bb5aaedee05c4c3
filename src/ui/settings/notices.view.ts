/** How a new message makes itself known: the system's notice, sounds, vibration. Every choice is kept at once. */
import { html, render } from 'lit-html'
import { device } from '../../base/device.ts'
import { toast, uiAlert, uiConfirm } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import {
  canVibrate, inChatSoundOn, playInChatSound, playSentSound, playSound, sentSoundOn, SOUND_INCHAT_KEY, SOUND_KEY, SOUND_SENT_KEY,
  SOUND_VOL_KEY, soundPref, soundVol, VIB_KEY, vibOn, vibrateTick,
} from '../../kit/index.ts'
import { el, icon, onIos } from '../../kit/index.view.ts'
import { allowNotices, disablePushNotifications, enablePushNotifications, NOTIFY_KEY, noticesSwitched, notifyEnabled } from '../../platform/index.ts'
import { standaloneLike } from '../frame/viewport.view.ts'
import { setRailSubs } from './summaries.view.ts'
import { check, control } from './switches.view.ts'

const SOUNDS = ['default', 'ooh', 'beep2', 'ding', 'off'] as const

const CUES = [
  { id: 'sndInChat', key: SOUND_INCHAT_KEY, on: inChatSoundOn, try: playInChatSound },
  { id: 'sndSent', key: SOUND_SENT_KEY, on: sentSoundOn, try: playSentSound },
  { id: 'vibMsg', key: VIB_KEY, on: vibOn, try: vibrateTick },
] as const

export function syncNotices(): void {
  check('notifyToggle', notifyEnabled())
  paintSounds()
  const volume = control('sndVol')
  if (volume) volume.value = String(Math.round(soundVol() * 100))
  paintVolume()
  for (const { id, on } of CUES) check(id, on())
}

function paintSounds(): void {
  const host = el('soundPick')
  if (!host) return
  const chosen = soundPref()
  render(SOUNDS.map((name) => html`
    <div class="row">
      <label class="pick">
        <input class="radio" type="radio" name="snd" value=${name} .checked=${name === chosen}>
        <span>${t(`set.snd_${name}`)}</span>
      </label>
      ${name === 'off' ? '' : html`
        <button class="iconbtn" type="button" data-play=${name} aria-label=${`${t('common.play')}: ${t(`set.snd_${name}`)}`}>${icon('play')}</button>`}
    </div>`), host)
}

function paintVolume(): void {
  const volume = control('sndVol')
  const share = el('sndVolPct')
  volume?.style.setProperty('--share', String(Number(volume.value) / 100))
  if (share) share.textContent = `${volume?.value ?? 0}%`
}

export function wireNotices(): void {
  control('notifyToggle')?.addEventListener('change', () => void switchNotices())
  const sounds = el('soundPick')
  sounds?.addEventListener('click', ({ target }) => {
    const play = (target as Element).closest<HTMLElement>('[data-play]')?.dataset.play
    if (play) playSound(play)
  })
  sounds?.addEventListener('change', ({ target }) => {
    device.set(SOUND_KEY, (target as HTMLInputElement).value)
    setRailSubs()
  })
  control('sndVol')?.addEventListener('input', ({ target }) => {
    device.set(SOUND_VOL_KEY, String(Number((target as HTMLInputElement).value) / 100))
    paintVolume()
  })
  control('sndVol')?.addEventListener('change', () => playSound(soundPref()))
  for (const cue of CUES) {
    control(cue.id)?.addEventListener('change', ({ target }) => {
      const on = (target as HTMLInputElement).checked
      device.turn(cue.key, on)
      if (on) cue.try()
      setRailSubs()
    })
  }
  // A desktop has nothing that could shake.
  control('vibMsg')?.closest<HTMLElement>('.row')?.toggleAttribute('hidden', !canVibrate())
}

async function switchNotices(): Promise<void> {
  const toggle = control('notifyToggle')!
  if (!toggle.checked) {
    device.set(NOTIFY_KEY, '0')
    noticesSwitched()
    return disablePushNotifications()
  }
  const on = await noticesWanted()
  toggle.checked = on
  device.turn(NOTIFY_KEY, on)
  noticesSwitched()
  if (on) await enablePushNotifications()
}

/** The switch stays on only where a notice will really come. */
async function noticesWanted(): Promise<boolean> {
  // A request in a tab of iOS can spoil the permission for good.
  if (onIos() && !standaloneLike()) {
    toast(t('pwa.iosNotify'))
    return false
  }
  if (!(await uiConfirm(t('notif.disclosure', { body: t('notify.body') }), { ok: t('notif.turnOn') }))) return false
  const verdict = await allowNotices()
  if (verdict !== 'on') await uiAlert(t(verdict === 'denied' ? 'notif.denied' : 'notif.unsupported'))
  return verdict === 'on'
}
