import { beforeEach, expect, test } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { account_new, coreInit, set_delivery_v2 } from '../core/index.ts'
import { clearRun, run } from '../state/run.ts'
import { clearState, state } from '../state/state.ts'
import type { SelfStatus } from '../state/types.ts'
import { loadInner, stateToInner } from '../vault/index.ts'
import { joinMessaging } from './joints.ts'
import { statusChanged } from './status.ts'

beforeEach(async () => {
  await coreInit()
  set_delivery_v2(true)
  clearState()
  clearRun()
  joinMessaging()
  state.account = account_new()
})

/** The next start, after a power cut took the latest settings of the device along. */
function restart(meanwhile = () => {}): SelfStatus {
  const record = stateToInner()
  device.plug(memoryStore())
  state.selfStatus = 'online'
  run._stateLoaded = false
  meanwhile()
  loadInner(record)
  run._stateLoaded = true
  return state.selfStatus
}

test('whoever hides stays hidden after a power cut, until they say otherwise', () => {
  loadInner(stateToInner())
  state.selfStatus = 'invisible'
  expect([restart(), device.get('zelna_self_status')]).toEqual(['invisible', 'invisible'])
  state.selfStatus = 'away'
  expect(restart()).toBe('online')
  state.selfStatus = 'invisible'
  // Pressed while the client was still starting.
  expect(restart(statusChanged)).toBe('online')
})
