/** The browser's own question whether to install the client, held back until its owner presses our button. It serves once. */
import { signal } from '../../base/signal.ts'

interface InstallPrompt extends Event {
  prompt(): Promise<unknown>
  readonly userChoice: Promise<unknown>
}

let held: InstallPrompt | null = null
export const promptHeld = (): boolean => held !== null

export const promptCame = signal()
export const installed = signal()

export function holdPrompt(): void {
  addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault()
    held = event as InstallPrompt
    promptCame.emit()
  })
  addEventListener('appinstalled', () => {
    held = null
    installed.emit()
  })
}

export async function askToInstall(): Promise<void> {
  const prompt = held
  held = null
  try {
    await prompt?.prompt()
    await prompt?.userChoice
  } catch {
    // The browser offers it again at a later load.
  }
}
