const HEAD = 44

/** One channel of samples as a file that every media element plays. */
export function pcm16Wav(sound: Float32Array, rate: number): ArrayBuffer {
  const length = sound.length * 2
  const file = new DataView(new ArrayBuffer(HEAD + length))
  const write = (at: number, word: string): void => [...word].forEach((letter, i) => file.setUint8(at + i, letter.charCodeAt(0)))
  write(0, 'RIFF')
  file.setUint32(4, 36 + length, true)
  write(8, 'WAVEfmt ')
  file.setUint32(16, 16, true)
  file.setUint16(20, 1, true)
  file.setUint16(22, 1, true)
  file.setUint32(24, rate, true)
  file.setUint32(28, rate * 2, true)
  file.setUint16(32, 2, true)
  file.setUint16(34, 16, true)
  write(36, 'data')
  file.setUint32(40, length, true)
  sound.forEach((sample, i) => {
    const level = Math.max(-1, Math.min(1, sample))
    file.setInt16(HEAD + i * 2, level * (level < 0 ? 0x8000 : 0x7fff), true)
  })
  return file.buffer
}
