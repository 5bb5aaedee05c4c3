/** What every screen is made of. Knows no feature. */
import type { Screens } from '../base/screens.ts'
import { uiAlert, uiConfirm, uiPrompt } from './dialogs.view.ts'
import { markDirty } from './repaint.view.ts'
import { toast } from './toast.view.ts'

export { el, icon, iconNode, make } from './element.view.ts'
export { uiAutoAccept, uiDialog } from './dialogs.view.ts'
export { applyI18n, plugRelabels, resolveLang, setLang } from './language.view.ts'
export { closeMsgMenu, justClosed, menuOpen, showListMenu, type MenuItem, type MenuItemOptions, type MenuOptions } from './menu.view.ts'
export { plugPainters, type Painters } from './repaint.view.ts'
export { closeModal, openModal } from './sheets.view.ts'

/** Notices, questions and repaints, for `plugScreens`. Everybody calls them through src/base/screens.ts. */
export const screens: Screens = { toast, uiAlert, uiConfirm, uiPrompt, markDirty }
