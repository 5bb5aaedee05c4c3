/**
 * What logic says to the person, in its own words. The screens plug themselves in at start (src/app);
 * without them, in Node or before the page stands, notices go nowhere and questions are answered "no".
 */
export type Region = 'chat' | 'contacts' | 'nav'

export interface ConfirmOptions {
  ok?: string
  cancel?: string
  /** An irreversible action: the OK button takes the danger colour. */
  danger?: boolean
  /** Something to do before answering: it closes the question as if it were declined. */
  first?: { text: string; go(): void }
}
export interface PromptOptions extends ConfirmOptions {
  placeholder?: string
  value?: string
}

export interface Screens {
  /** A short notice. With `until` it stays for as long as that takes. */
  toast(text: string, until?: Promise<unknown>): void
  uiAlert(message: string): Promise<void>
  uiConfirm(message: string, options?: ConfirmOptions): Promise<boolean>
  uiPrompt(message: string, options?: PromptOptions): Promise<string | undefined>
  /** One repaint per frame of the named regions. */
  markDirty(...regions: Region[]): void
}

const silent: Screens = {
  toast() {},
  uiAlert: async () => {},
  uiConfirm: async () => false,
  uiPrompt: async () => undefined,
  markDirty() {},
}
let screens: Screens = silent

export function plugScreens(real: Screens): void {
  screens = real
}

export const toast: Screens['toast'] = (...said) => screens.toast(...said)
export const uiAlert: Screens['uiAlert'] = (message) => screens.uiAlert(message)
export const uiConfirm: Screens['uiConfirm'] = (message, options) => screens.uiConfirm(message, options)
export const uiPrompt: Screens['uiPrompt'] = (message, options) => screens.uiPrompt(message, options)
export const markDirty: Screens['markDirty'] = (...regions) => screens.markDirty(...regions)
