/**
 * Relays say which release they have. The best word of theirs goes to the shell, as it came: the shell alone says whether it is
 * signed, newer, and for this machine.
 */
import { unhex } from '../base/bytes.ts'
import { HOUR_MS, now } from '../base/time.ts'
import { req_release_manifest, resp_release_manifest, type ReleaseManifestReply, type RelayVersion } from '../core/index.ts'
import { isParked, isYggGroupRelay, netTransport, orderedRelays, type RelayEntry } from '../net/index.ts'
import { netLogPush } from '../transport/index.ts'
import { chunksOf, nupDropJob, nupSetupJob } from './download/job.ts'
import { nupActive, nupNative, type Descriptor, type Status } from './native.ts'
import { nup, nupEmit } from './state.ts'

const NUP_CAND_COOLDOWN_MS = 6 * HOUR_MS
const NUP_MANIFEST_BUSY_MS = 30_000
const NUP_MANIFEST_BUSY_MAX = 3
const PROMPT_MS = 1500

/** A release of a relay, until when it is left alone. */
const cooldown = new Map<string, number>()
const pair = (relay: RelayEntry, id: string): string => `${relay.url}|${id}`
const nupCooldown = (relay: RelayEntry, id: string): void => void cooldown.set(pair(relay, id), now() + NUP_CAND_COOLDOWN_MS)

const isNewer = ({ rel_id, rel_seq, rel_epoch, cap_release }: RelayVersion): boolean =>
  cap_release && !!rel_id && rel_id !== nup.floor?.id && (rel_seq > (nup.floor?.seq ?? 0) || rel_epoch > (nup.floor?.epoch ?? 0))

let prompt: ReturnType<typeof setTimeout> | undefined

/** A relay has just told of a release: nobody waits for the next round of questions. */
export function nupMaybeNewer(version: RelayVersion): void {
  if (!nupActive() || prompt || nup.checking || ['downloading', 'ready', 'offered'].includes(nup.state) || !isNewer(version)) return
  prompt = setTimeout(() => {
    prompt = undefined
    void nupCheckNow()
  }, PROMPT_MS)
}

/** The newest first. */
export function nupCandidates(): RelayEntry[] {
  const candidates = orderedRelays().filter((relay) => relay.anonCh.ready() && !isParked(relay)
    && (netTransport() !== 'ygg-only' || isYggGroupRelay(relay))
    && relay.relVer && isNewer(relay.relVer) && (cooldown.get(pair(relay, relay.relVer.rel_id)) ?? 0) <= now())
  return candidates.sort(({ relVer: a }, { relVer: b }) => b!.rel_epoch - a!.rel_epoch || b!.rel_seq - a!.rel_seq)
}

const busy = new Map<string, number>()
let busyTimer: ReturnType<typeof setTimeout> | undefined

/** The relay has given this address all it may for now, often by our own download. False: it stays so. */
function nupManifestBusy(relay: RelayEntry): boolean {
  const key = pair(relay, relay.relVer!.rel_id)
  const count = (busy.get(key) ?? 0) + 1
  if (count > NUP_MANIFEST_BUSY_MAX) {
    busy.delete(key)
    return false
  }
  busy.set(key, count)
  busyTimer ??= setTimeout(() => {
    busyTimer = undefined
    void nupCheckNow()
  }, NUP_MANIFEST_BUSY_MS * 2 ** (count - 1))
  return true
}

/** Never fails. One that is asked for while another runs is dropped. */
export async function nupCheckNow(): Promise<void> {
  if (!nupActive() || nup.checking) return
  nup.checking = true
  nupEmit()
  let bad = false
  let valid = false
  try {
    nupAdoptStatus(await nupNative.status())
    for (const relay of nupCandidates()) {
      const verdict = await askOne(relay)
      bad ||= verdict === 'bad'
      valid ||= verdict === 'valid' || verdict === 'done'
      if (verdict === 'done') break
    }
  } finally {
    nup.verifyFailed = bad && !valid
    nup.checking = false
    nupEmit()
  }
}

/** "done": nobody else needs to be asked. */
async function askOne(relay: RelayEntry): Promise<'bad' | 'valid' | 'done' | undefined> {
  const told = relay.relVer!.rel_id
  let reply: ReleaseManifestReply
  try {
    const have = nup.floor?.id.length === 32 ? unhex(nup.floor.id) : new Uint8Array(0)
    reply = resp_release_manifest(await relay.anonCh.rpc(req_release_manifest(have)))
  } catch {
    return undefined
  }
  if (reply.kind !== 'manifest') {
    const later = reply.kind === 'error' && /^(busy|rate limited)$/.test(reply.error) && nupManifestBusy(relay)
    if (reply.kind !== 'none' && !later) nupCooldown(relay, told)
    return undefined
  }
  busy.delete(pair(relay, told))
  const answer = await nupNative.offer(reply.json, reply.sig)
  switch (answer.error) {
    case undefined:
      nupAccept(answer)
      return 'done'
    case 'space':
      nup.spaceNeed = answer.need ?? 0
      nup.state = 'failed'
      return 'done'
    case 'held': case 'nomatch': case 'notnewer': case 'signer':
      nupDropJob(answer.error)
      return 'valid'
    default:
      nupCooldown(relay, reply.id)
      return ['sig', 'schema'].includes(answer.error) ? 'bad' : ['older', 'conflict'].includes(answer.error) ? 'valid' : undefined
  }
}

/** Takes it, and fetches nothing yet: that is the policy's affair. */
function nupAccept(descriptor: Descriptor): void {
  const { epoch = 0, seq = 0, id = '', state } = descriptor
  netLogPush('nup', `offer ${descriptor.version ?? '?'} seq${seq} ${state ?? '?'}`)
  nup.descriptor = descriptor
  nup.floor = { epoch, seq, id }
  if (state === 'ready' || state === 'failed') nup.state = state
  else {
    nup.state = descriptor.outdated ? 'outdated' : 'offered'
    nupSetupJob(descriptor)
  }
  nupEmit()
}

/** What the shell kept over a restart goes on here. */
function nupAdoptStatus(status: Status & { error?: string }): void {
  if (status.error) return
  nup.status = status
  nup.floor = status.floor ?? nup.floor
  const job = status.job?.descriptor ?? status.job
  const verdict = status.manifest?.verdict
  if (job && ['table', 'download', 'ready'].includes(job.state ?? '')) {
    const total = chunksOf(job)
    const { state, have, got, chunk, file, table, size, version } = job
    const descriptor: Descriptor = nup.descriptor = { ...status.manifest, state, have, got, chunk, file, table, size, version, total, nchunks: total, ...status.floor } as Descriptor
    if (state === 'ready') nup.state = 'ready'
    else {
      const another = nup.state === 'downloading' && nup.job && !nup.job.stop && nup.job.file !== file
      if (nup.state === 'idle' || another) nup.state = 'offered'
      nupSetupJob(descriptor)
    }
  } else if (verdict === 'held' || verdict === 'failed') nup.state = verdict
  else if (nup.state === 'ready') nupDropJob('gone')
  nupEmit()
}
