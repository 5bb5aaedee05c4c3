/**
 * Delivery queues of the own account that are handed out one by one. Relays see unrelated queues; only the sealed record
 * knows which are invites and for whom. What the relays need to hear of before the record is open lies as bare labels in
 * the device's store.
 */
import { unhex } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { now } from '../base/time.ts'
import { queue_card, req_delete_queue, resp_is_ok } from '../core/index.ts'
import { qregArmOne, registerQueues, relays, type RelayEntry } from '../net/index.ts'
import { state } from '../state/state.ts'
import type { InviteRecord } from '../state/types.ts'
import { save } from '../vault/index.ts'

const OWNED = 'zelna_qlabels'
const GUARDED = 'zelna_qpow'
const REVOKED = 'zelna_qrevoke'

export function saveInvites(list: InviteRecord[]): void {
  state.invites = list
  device.set(OWNED, JSON.stringify(list.map(({ label }) => label)))
  // Strangers find these queues, so relays take nothing into them without proof of work.
  device.set(GUARDED, JSON.stringify(list.filter(({ pow }) => pow).map(({ label }) => label)))
  save('invites')
}

/** Never 0, the queue of the public card, and never one that is in use or waits for its deletion. */
export function randLabel(draw = () => crypto.getRandomValues(new Uint32Array(1))[0]!): number {
  const taken = new Set([0, ...state.invites.map((invite) => invite.label), ...qrevokePending()])
  let label = draw()
  while (taken.has(label)) label = draw()
  return label
}

/** A queue for one person, who needs no work to write into it. Gives its address, "" when there is none to be had. */
export async function mintInvite(name = ''): Promise<string> {
  const invite: InviteRecord = { label: randLabel(), name, created: now() }
  saveInvites([...state.invites, invite])
  await registerInvite(invite.label)
  return inviteCard(invite)
}

export function inviteCard({ label, pow }: InviteRecord): string {
  try {
    return queue_card(state.account!, BigInt(label), !!pow)
  } catch {
    return ''
  }
}

/** At every relay that listens now; the others hear of it when they connect. */
export async function registerInvite(label: number): Promise<void> {
  for (const relay of relays) if (relay.anonCh.ready()) await registerQueues(relay, [label])
  for (const relay of relays) if (relay.qregT) qregArmOne(relay, label)
}

/** The queue is gone for its holders as soon as this returns; relays that did not hear of it are told when they connect. */
export async function revokeInvite(label: number): Promise<void> {
  // Before the first wait: a relay that connects meanwhile would be given the queue anew.
  qrevokeSet([...qrevokePending(), label])
  saveInvites(state.invites.filter((invite) => invite.label !== label))
  if (await deleteQueueAll(label)) qrevokeSet(qrevokePending().filter((pending) => pending !== label))
}

/** One relay's yes is enough: the order carries the owner's signature, and relays pass it on. */
async function deleteQueueAll(label: number, among: readonly RelayEntry[] = relays): Promise<boolean> {
  let confirmed = false
  for (const relay of among) {
    if (!relay.anonCh.ready() || !state.account) continue
    try {
      const request = req_delete_queue(state.account, BigInt(label), unhex(relay.key))
      if (resp_is_ok(await relay.anonCh.rpc(request))) confirmed = true
    } catch {
      // Not heard here.
    }
  }
  return confirmed
}

export function qrevokePending(): number[] {
  try {
    const stored: unknown = JSON.parse(device.get(REVOKED) ?? '')
    return Array.isArray(stored) ? stored.filter(Number.isInteger) : []
  } catch {
    return []
  }
}

function qrevokeSet(labels: number[]): void {
  if (labels.length) device.set(REVOKED, JSON.stringify([...new Set(labels)]))
  else device.remove(REVOKED)
}

/** A relay came up that may not have heard of a deletion. */
export async function qrevokeRetry(relay: RelayEntry): Promise<void> {
  const told = new Set<number>()
  for (const label of qrevokePending()) if (await deleteQueueAll(label, [relay])) told.add(label)
  // Read anew: another one may have been revoked meanwhile.
  if (told.size) qrevokeSet(qrevokePending().filter((label) => !told.has(label)))
}
