/**
 * The one list of what is wired to the page: once, when the vault is open, the own identity known and the writer role
 * decided. Each control has one owner, who attaches its handlers in the `wire…` function of their door.
 */
import { wireBackup } from '../backup/index.view.ts'
import { markDirty } from '../base/screens.ts'
import { leaveCallScreen, wireCalls } from '../calls/index.view.ts'
import { refreshMyCard } from '../contacts/index.ts'
import { wireContacts } from '../contacts/index.view.ts'
import {
  closeMsgMenu, dismissModalEl, el, isNarrow, plugBack, plugPainters, plugRelabels, startBack, wireSheetSwipe,
  type BackLayers,
} from '../kit/index.view.ts'
import { wireStrip } from '../lock/index.view.ts'
import { wireFileRisk } from '../media/index.view.ts'
import { awaitNames } from '../names/index.view.ts'
import { plugNet, updateStatus } from '../net/index.ts'
import { closeQrFullscreen } from '../optical/index.view.ts'
import { rememberLanguage } from '../platform/index.ts'
import { editPhotos, editorLayer } from '../photos/index.view.ts'
import { recordReplaced } from '../state/news.ts'
import {
  closePresenceMenu, closeTtlDial, plugPhotoEditor, relabelSettings, renderChat, renderContacts, renderNav, settingsBack, showTab, statusPort,
  wireAbout, wireChat, wireFrame,
} from '../ui/index.view.ts'
import { closeLightbox } from '../viewer/index.view.ts'
import { awaitWallet } from '../wallet/index.view.ts'
import { wireVideo } from '../video/index.view.ts'
import { wireVoice } from '../voice/index.view.ts'
import { watchFront } from './front.view.ts'
import { guarded } from './guard.ts'

export async function wireScreens(): Promise<void> {
  plugPainters({ renderContacts, renderNav, renderChat })
  recordReplaced.on(() => markDirty('contacts', 'chat'))
  plugRelabels([renderContacts, renderChat, updateStatus, relabelSettings, () => void rememberLanguage()])
  plugNet({ status: statusPort })
  plugPhotoEditor(editPhotos)
  // A screen that fails leaves the others usable.
  const wires = [
    refreshMyCard, wireVoice, wireVideo, wireCalls, wireFrame, () => wireAbout(() => void openDiagnosis()), wireContacts, wireChat, wireStrip,
    wireFileRisk, wireBackup, watchFront, wireBack, awaitNames, awaitWallet,
  ]
  for (const wire of wires) await guarded('the wiring', wire)
}

const openDiagnosis = async (): Promise<void> => (await import('../debug/index.view.ts')).openDebugPanel()

const find = (selector: string): Element | null => document.querySelector(selector)
const shown = (selector: string): boolean => find(selector) !== null

/** What "back" closes. */
const backLayers: BackLayers = {
  over: [
    { shown: () => find('#callOverlay:not([hidden])'), close: leaveCallScreen },
    { shown: () => find('#lightbox'), close: closeLightbox },
    editorLayer,
    { shown: () => find('#presenceMenu:not([hidden])'), close: () => closePresenceMenu(true) },
    { shown: () => find('.msgmenu'), close: closeMsgMenu },
    { shown: () => find('#ttlDial.show'), close: closeTtlDial },
    { shown: () => find('.qrfull'), close: closeQrFullscreen },
  ],
  // Who guards the way in cannot be waved aside.
  guarded: ['mUnlock', 'mSecSetup', 'mBkExp'],
  under: [
    { isOpen: () => shown('#mSet.open'), close: settingsBack },
    // On a phone the chat covers the list and has a control for the way back.
    { isOpen: () => shown('#app.chatopen') && !!el('chBack')?.offsetParent, close: () => el('chBack')?.click() },
    // There every other list leads back to the chats, and that of apps to where it was opened.
    { isOpen: () => isNarrow() && shown('html:not([data-navtab="chats"])'), close: () => showTab(shown('[data-navtab="apps"]') ? 'more' : 'chats') },
  ],
}

const SWIPED_SHEETS = [
  'mStorage', 'mStatus', 'mAbout', 'mAdd', 'mContact', 'mChannel', 'mGroupList', 'mFwdPick', 'mCardQR', 'mFileTx', 'mBackup',
  'mRetire', 'mEmoji', 'mEnc', 'mScan', 'mImportCam', 'mWebAdd', 'mTransfer',
]

function wireBack(): void {
  plugBack(backLayers)
  startBack()
  for (const id of SWIPED_SHEETS) {
    const sheet = el(id)
    const dismiss = (): void => dismissModalEl(sheet!)
    wireSheetSwipe(sheet, { back: dismiss, dismiss })
  }
  wireSheetSwipe(el('mSet'), { back: settingsBack })
  // Its vertical gestures are its own.
  wireSheetSwipe(el('mProfile'), { back: () => dismissModalEl(el('mProfile')!) })
}
