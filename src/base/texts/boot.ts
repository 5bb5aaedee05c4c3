import type { TextTable } from '../text.ts'

/** What the page says while it starts, and when it cannot. */
export const boot: TextTable = {
  'meta.description': {
    ru: 'Zelna — защищённый мессенджер со сквозным шифрованием.',
    en: 'Zelna — a secure messenger with end-to-end encryption.',
  },
  'boot.connectingTitle': { ru: 'ZELNA — подключение', en: 'ZELNA — connecting' },
}
