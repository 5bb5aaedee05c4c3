/** What kind of start this is, and what the person is shown at its end. */
import { device } from '../base/device.ts'
import { openTransfer } from '../backup/index.view.ts'
import { isCovered } from '../kit/index.view.ts'
import { selectContact } from '../contacts/index.ts'
import { openAddContact, openLaunchAddress, openProfile } from '../contacts/index.view.ts'
import { SAVED_KEY, state } from '../state/state.ts'
import { keys, may } from '../vault/index.ts'

const CALLS = 'zelna_calls'
const QUIET = 'zelna_quiet_boot'
/** A phone lost the key of its account, and its owner has a copy. */
const RESTORING = 'zelna_ob_import'

export interface Visit {
  /** The person reset the account themselves: no welcome follows. */
  quiet: boolean
}

/** `stored`: a record was found, whatever becomes of it. */
export function beginVisit(stored: boolean): Visit {
  // Calls are off for a new account; one that is older than this setting keeps them. Said before the first save: whoever finds that
  // record and no word of calls, another tab or the next start, takes the account for an old one.
  device.get(CALLS) ?? device.set(CALLS, stored ? '1' : '0')
  const quiet = device.isOn(QUIET)
  device.remove(QUIET)
  return { quiet }
}

const driven = (): boolean => navigator.webdriver && device.get('zelna_test_onboard') !== '1'

/** Where the start leads: a shortcut's target, the chat that a lock closed, or the own address for a new account. */
export function endVisit({ quiet }: Visit, fresh: boolean): void {
  openLaunchAddress()
  const target = location.hash.slice(1)
  const reopened = state._bootSel
  state._bootSel = null
  if (target === 'saved') selectContact(SAVED_KEY)
  else if (target === 'new') openAddContact()
  else if (!target && reopened && state.contacts[reopened] && !isCovered()) selectContact(reopened)
  // Without a saved account there is no address to give away.
  const welcome = fresh && !quiet && !driven() && !isCovered() && !!keys.vaultKey && may('seal')
  const restoring = fresh && device.isOn(RESTORING)
  if (fresh) device.remove(RESTORING)
  if (welcome && restoring) openTransfer(true)
  else if (welcome) openProfile({ first: true })
}
