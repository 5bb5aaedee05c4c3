/** The sheet of a recording: how long, how loud, and three ways on. */
import { t } from '../../base/text.ts'
import { caption, closeModal, el, iconNode, openModal, painted } from '../../kit/index.view.ts'
import { fmtDur } from '../../store/index.ts'
import {
  cancelVoiceRec, recordingChanged, startVoiceRec as start, stopVoiceRecAndSend, VOICE_MAX, voiceElapsedMs, voiceRec, voiceTogglePause,
} from './record.ts'

export const startVoiceRec = (): Promise<void> => start(painted)

export function wire(): void {
  el('voiceCancel')?.addEventListener('click', cancelVoiceRec)
  el('voicePause')?.addEventListener('click', voiceTogglePause)
  el('voiceSend')?.addEventListener('click', () => void stopVoiceRecAndSend())
  recordingChanged.on(show)
}

const HEADINGS = { preparing: 'voice.preparing', recording: 'voice.recording', paused: 'voice.paused', ending: 'voice.recording' }

function show(): void {
  const sheet = el('voiceModal')
  const now = voiceRec()
  if (!sheet) return
  if (!now || now.phase === 'ending') return closeModal(sheet)
  openModal('voiceModal')
  for (const phase of ['preparing', 'paused']) sheet.classList.toggle(phase, now.phase === phase)
  for (const id of ['voicePause', 'voiceSend']) el<HTMLButtonElement>(id)!.disabled = now.phase === 'preparing'
  el('voiceTitle')!.textContent = t(HEADINGS[now.phase])
  el('voiceDur')!.textContent = fmtDur(Math.min(VOICE_MAX, Math.floor(voiceElapsedMs(now) / 1000)))
  const look = now.phase === 'paused' ? 'mic' : 'pause'
  const pause = el('voicePause')!
  if (pause.dataset.glyph !== look) {
    pause.dataset.glyph = look
    pause.replaceChildren(iconNode(look))
  }
  // By what it will do: whoever doesn't see the sheet has to know whether the microphone rests.
  caption(pause, t(now.phase === 'paused' ? 'voice.resume' : 'voice.pause'))
  // The sheet itself would be read aloud, into the recording.
  if (now.phase === 'recording' && document.activeElement === sheet.querySelector('.card')) el('voiceSend')!.focus()
  if (!drawing) draw()
}

let drawing = false
let phase = 0

/** Two strokes that meet at the edges and swing with the voice. */
function draw(): void {
  const canvas = el<HTMLCanvasElement>('voiceWaves')
  const context = canvas?.getContext('2d')
  const now = voiceRec()
  drawing = !!now && !!context
  if (!canvas || !context) return
  const { width, height } = canvas
  context.clearRect(0, 0, width, height)
  if (!now) return
  phase += 0.14
  const level = now.phase === 'recording' ? now.microphone!.level() : 0
  const swing = 3 + level * (height / 2 - 6)
  context.strokeStyle = getComputedStyle(canvas).color
  const stroke = (amplitude: number, at: number, opacity: number, thick: number): void => {
    context.globalAlpha = opacity
    context.lineWidth = thick
    context.beginPath()
    for (let x = 0; x <= width; x += 4) {
      const part = x / width
      context.lineTo(x, height / 2 + Math.sin(6 * Math.PI * part + at) * amplitude * Math.sin(Math.PI * part))
    }
    context.stroke()
  }
  stroke(swing, phase, 0.5, 2.6)
  stroke(0.62 * swing, -1.35 * phase + 1, 0.26, 2)
  requestAnimationFrame(draw)
}
