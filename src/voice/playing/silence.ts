import { pcm16Wav } from './wav.ts'

let VID_SILENT = ''

/**
 * Some browsers let a player sound only after it was started by a press, and what it is to play comes long after that. So it plays
 * silence within the press. `refused`: this was none.
 */
export function playSilence(player: HTMLMediaElement, refused: () => void): void {
  VID_SILENT ||= URL.createObjectURL(new Blob([pcm16Wav(new Float32Array(400), 8000)], { type: 'audio/wav' }))
  player.src = VID_SILENT
  player.play().then(() => {
    if (player.src === VID_SILENT) player.pause()
  }, (error: unknown) => {
    if ((error as Error).name === 'NotAllowedError') refused()
  })
}
