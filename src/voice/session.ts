/** Some phones keep a page that played sound from the microphone, and a muted one silent, until told otherwise. */
export function audioSession(type: 'play-and-record' | 'playback'): void {
  const session = (navigator as { audioSession?: { type: string } }).audioSession
  try {
    if (session) session.type = type
  } catch {
    // The platform knows better.
  }
}
