/** A whole client without its page, in this process, at real relays. */
import { indexedDB } from 'fake-indexeddb'
import { WebSocket } from 'ws'
import { plugIndexedDB } from '../../src/base/indexed.ts'
import { sleep } from '../../src/base/time.ts'
import { account_new, coreInit, set_delivery_v2 } from '../../src/core/index.ts'
import { joinMessaging } from '../../src/messaging/index.ts'
import { bringUpAll, plugWorld, relays, verSettled } from '../../src/net/index.ts'
import { run } from '../../src/state/run.ts'
import { state } from '../../src/state/state.ts'
import { awaitWriterRole, idbDeviceSecret, keys, syncIdentity } from '../../src/vault/index.ts'

/**
 * Starts the core, plugs an in-memory IndexedDB and Node's WebSocket into it, sets a device secret
 * and a new account in the shared state, and only then connects. The bring-up is not awaited: the
 * function returns once there are as many relays as `lines` and each has a ready channel and
 * passes `verSettled`.
 */
export async function openClient(lines: string[]): Promise<void> {
  await coreInit()
  set_delivery_v2(true)
  plugIndexedDB(indexedDB)
  // Browsers find names below localhost by themselves.
  plugWorld({ webSocket: (address) => new WebSocket(address.replace(/r\d\.localhost/, 'localhost')) as never })
  joinMessaging()
  keys.vaultKey = keys.deviceSecret = await idbDeviceSecret()
  state.account = account_new()
  syncIdentity()
  run._stateLoaded = true
  await awaitWriterRole()
  void bringUpAll(lines.join('\n'))
  // The length is compared first because `every` is true for an empty list.
  while (relays.length < lines.length || !relays.every((relay) => relay.anonCh.ready() && verSettled(relay))) {
    await sleep(50)
  }
}
