/**
 * Where the floors meet: what lower ones need of higher ones. Everything here is plugged before a record is read, since a
 * record's fields have owners too. What no one built yet keeps the harmless default of its port.
 */
import { markDirty } from '../base/screens.ts'
import { refreshMyCard } from '../contacts/index.ts'
import { plugLock, wipeLeftovers } from '../lock/index.ts'
import { realLockPage } from '../lock/index.view.ts'
import { joinMessaging } from '../messaging/index.ts'
import { markDurable, updateStatus } from '../net/index.ts'
import { pruneForQuota } from '../store/index.ts'
import { plugPage, plugVault, plugWorker } from '../vault/index.ts'
import { realPage, realWorker } from '../vault/index.view.ts'
import { stampBirth } from './account.ts'
import { saveDraft } from './front.view.ts'
import { showRole } from './role.view.ts'

export function plugFloors(): void {
  plugPage(realPage())
  plugWorker(realWorker())
  joinMessaging()
  plugVault({
    pruneForQuota,
    accountLoaded: markDurable,
    status(text) {
      if (!text) updateStatus()
    },
    stateReplaced(identityChanged) {
      if (identityChanged) refreshMyCard()
      markDirty('contacts', 'chat')
    },
    roleChanged(readOnly) {
      showRole(readOnly)
      stampBirth()
    },
    wipeLeftovers: () => void wipeLeftovers(),
  })
  plugLock({ ...realLockPage, keepDraft: saveDraft })
}
