/** The call of this client: there is at most one. Nothing of it is saved; the line in the chat outlives it. */
import { joinAudible } from '../base/audible.ts'
import { signal } from '../base/signal.ts'
import type { CallKeys } from '../core/index.ts'
import type { PeerKey } from '../state/types.ts'
import type { MicReason } from '../kit/index.ts'
import type { Meeting } from './meeting/meeting.ts'

export type CallState =
  /** The offer is out; and the other side says that it rings. */
  | 'outgoing' | 'ringing_out'
  | 'ringing_in'
  /** Notices: somebody calls whom this client cannot answer. */
  | 'unsupported_in' | 'update_in'
  | 'connecting' | 'active'

export type EndReason =
  | 'no-answer' | 'missed' | 'declined' | 'hangup' | 'canceled' | 'peer-hangup' | 'peer-failed' | 'peer-left' | 'no-media' | 'no-common-relay'
  | 'error' | 'busy' | 'rejected' | 'peer-update' | 'self-update' | 'silent' | MicReason

type Timer = ReturnType<typeof setTimeout> | undefined

export interface CallRecord {
  readonly key: PeerKey
  readonly callId: Uint8Array
  readonly dir: 'in' | 'out'
  state: CallState
  done: boolean
  /** In the crypto core. */
  handle?: number
  /** Of its first minute. Freed by the sound that takes them over, or with the call. */
  keys?: CallKeys
  offerBody?: Uint8Array
  /** The relays that this side named in its offer or answer. */
  _ownSet?: Uint8Array
  /** Nothing may leave that the person did not cause: the caller must not learn that somebody is here. */
  quiet?: boolean
  /** The caller was refused by name already. */
  _rejected?: boolean
  ringTimer?: Timer
  connTimer?: Timer
  /** Where the two sides meet, from the answer on. */
  meeting?: Meeting
  peerPresent: boolean
  /** The way is lost and looked for. */
  recovering: boolean
  /** How often that happened. */
  losses?: number
  /** When it first became active. */
  startedAt?: number
  /** Frames of sound that came from the peer. */
  _rx: number
  muted: boolean
  /** A script has this side say nothing, though it stays. */
  isDumb?: boolean
  minimized: boolean
  logged?: boolean
  /** The one way to end it, whoever finds out that it is over. */
  end(reason: EndReason): void
}

export let activeCall: CallRecord | null = null
/** Screens follow; so does whoever must know whether somebody is on the phone. */
export const callChanged = signal()

export function setActiveCall(call: CallRecord | null): void {
  activeCall = call
}

export const isCurrent = (call: CallRecord): boolean => activeCall === call && !call.done
export const callMine = (key: PeerKey, dir: CallRecord['dir']): boolean => !!activeCall && !activeCall.done && activeCall.key === key && activeCall.dir === dir
export const callNotice = ({ state }: CallRecord): boolean => state === 'unsupported_in' || state === 'update_in'
/** Also one that only rings. */
export const callUp = (): boolean => !!activeCall && !activeCall.done
/** Before it starts or rings whatever plays or is recorded stands still. */
export const phone = joinAudible({ talks: () => callUp() && !callNotice(activeCall!) })
/** Somebody talks, or is about to: a call that only rings here is none yet. */
export const inCall = (): boolean => !!activeCall && !activeCall.done && activeCall.state !== 'ringing_in' && !callNotice(activeCall)
