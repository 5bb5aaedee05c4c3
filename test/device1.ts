/** For tests: one device on the first registry, whose relays stand in this process and follow the test's clock. */
import { IDBFactory } from 'fake-indexeddb'
import { FirstRegistry, type FirstMember } from './registry1.ts'
import { b64enc } from '../src/base/base64.ts'
import { hex } from '../src/base/bytes.ts'
import { plugIndexedDB } from '../src/base/indexed.ts'
import { now } from '../src/base/time.ts'
import type { RelayEntry } from '../src/net/index.ts'
import { replacePool } from '../src/net/relays.ts'
import { clearRun } from '../src/state/run.ts'
import { clearState, state } from '../src/state/state.ts'
import { CAPABILITY } from '../src/wire/index.ts'
import type { Socket } from '../src/names/road/entry.ts'
import { FirstChain } from '../src/names/former/chain.ts'
import type { Rules } from '../src/names/former/rules/layouts.ts'

export function startFirst(relays = 7, terms: Partial<Rules> = {}): FirstRegistry {
  plugIndexedDB(new IDBFactory())
  clearState()
  clearRun()
  state.fileKey = new Uint8Array(32).fill(7)
  const registry = new FirstRegistry(() => now() / 1000, terms)
  for (let i = 0; i < relays; i++) registry.join()
  registry.found()
  return registry
}

/** `own`: how many of the relays are in the person's list. */
export function connectFirst(registry: FirstRegistry, own = 3): Promise<FirstChain> {
  const ready = { ready: () => true, connecting: () => false }
  const members = registry.members.slice(0, own)
  replacePool(members.map(({ keys: { publicKey }, host }) => ({
    url: `ws://${host}`, key: hex(publicKey), idCh: ready, anonCh: ready, relVer: { caps: Number(CAPABILITY.names) },
  }) as unknown as RelayEntry))
  const dial = ({ key }: RelayEntry): Socket => socketTo(members.find(({ keys: { publicKey } }) => hex(publicKey) === key)!)
  return FirstChain.open(b64enc(registry.genesis), () => {}, dial)
}

function socketTo(member: FirstMember): Socket {
  let isOpen = false
  const socket = {
    connect: async () => void (isOpen = true),
    ready: () => isOpen,
    close: () => void (isOpen = false),
    rpc: (request: Uint8Array) => member.rpc(request, (push) => socket.onConduit?.(push)),
    onConduit: undefined as ((push: Uint8Array) => void) | undefined,
  }
  return socket as unknown as Socket
}
