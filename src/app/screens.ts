/**
 * The one list of what is wired to the page: once, when the vault is open, the own identity known and the writer role
 * decided. Each control has one owner, who attaches its handlers in the `wire…` function of their door.
 */
import { refreshMyCard } from '../contacts/index.ts'
import { wireContacts } from '../contacts/index.view.ts'
import {
  closeMsgMenu, dismissModalEl, el, goBack, menuOpen, plugBack, plugPainters, plugRelabels, startBack, wireSheetSwipe, type BackLayers,
} from '../kit/index.view.ts'
import { wireSecurity } from '../lock/index.view.ts'
import { plugNet, updateStatus } from '../net/index.ts'
import { closeQrFullscreen } from '../optical/index.view.ts'
import {
  backToChats, closePresenceMenu, closeTtlDial, relabelSettings, renderChat, renderContacts, renderNav, settingsBack,
  statusPort, wireChat, wireFrame,
} from '../ui/index.view.ts'
import { watchFront } from './front.view.ts'
import { guarded } from './guard.ts'

export async function wireScreens(): Promise<void> {
  plugPainters({ renderContacts, renderNav, renderChat })
  plugRelabels([renderContacts, renderChat, updateStatus, relabelSettings])
  plugNet({ status: statusPort })
  // A screen that fails leaves the others usable.
  for (const wire of [refreshMyCard, wireFrame, wireContacts, wireChat, wireSecurity, watchFront, wireBack]) await guarded('the wiring', wire)
}

/** What "back" closes, the topmost first. A step answers true when it closed something. */
const backLayers: BackLayers = {
  over: [
    () => closePresenceMenu(true),
    () => menuOpen() && (closeMsgMenu(), true),
    closeTtlDial,
    closeQrFullscreen,
  ],
  sheets: {
    // Who guards the way in cannot be waved aside.
    mUnlock: () => true,
    mSecSetup: () => true,
  },
  under: [
    settingsBack,
    leaveChat,
    backToChats,
  ],
}

/** On a phone, where the chat covers the list and has a control for the way back. */
function leaveChat(): boolean {
  const control = el('chBack')
  if (!el('app')?.classList.contains('chatopen') || !control?.offsetParent) return false
  control.click()
  return true
}

const SWIPED_SHEETS = [
  'mStorage', 'mStatus', 'mAbout', 'mAdd', 'mContact', 'mChanNew', 'mChanMenu', 'mGroupList', 'mFwdPick', 'mCardQR', 'mFileTx', 'mBackup',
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
  // Rows have swipes of their own.
  wireSheetSwipe(el('contacts'), { back: goBack, ignore: '.contact[data-k], button, a' })
}
