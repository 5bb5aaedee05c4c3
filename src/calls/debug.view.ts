/** The call of this client, as a script looks at it; and switches by which this side behaves like an old, broken or unlucky one. */
import { hex } from '../base/bytes.ts'
import { messageOf } from '../base/errors.ts'
import { _callHeld, relays, type RelayChannel } from '../net/index.ts'
import { bgFast, ID_POLL_HIDDEN_MULT, POLL_BG, POLL_BG_FAST, setBgCalls } from '../messaging/index.ts'
import { callAnswerWait, RING_TIMEOUT_MAX, ringTimeout } from './lifecycle.ts'
import { localRelayIds } from './meeting/relays.ts'
import { holdsSlot } from './meeting/rungs.ts'
import type { Rung } from './meeting/meeting.ts'
import { faults } from './ports.ts'
import { activeCall, type CallRecord } from './record.ts'
import { callAssetsPreflight, mediaOf } from './sound.ts'

const viaOf = ({ base, relay }: Rung): '' | 'anon' | 'call' => (!base ? '' : base === relay?.anonCh ? 'anon' : 'call')
const onCall = (act: (call: CallRecord) => void): boolean => {
  if (activeCall) act(activeCall)
  return !!activeCall
}

export const open = {
  callPins() {
    const held = [..._callHeld].map((rung) => (rung as Rung).relay?.url)
    const called = relays.filter(({ callCh }) => callCh && !callCh.manualClose).map(({ url }) => url)
    return [...new Set([...held, ...called].filter((url) => url !== undefined))]
  },
  callState() {
    if (!activeCall) return null
    const { state, dir, peerPresent: pp, meeting, _rx: rx, recovering, losses } = activeCall
    const rungs = meeting?._rungs ?? []
    const winner = rungs.find(({ k }) => k === meeting!._winRelay)
    return {
      state, dir, pp, win: winner?.relay?.url ?? null, winK: winner?.k ?? null, winRank: winner?.rank ?? null, bridge: meeting?._bridge ? { ...meeting._bridge } : null,
      ladder: rungs.map(({ relay }) => relay?.url ?? null), mode: meeting?._rdv ?? null, legacy: meeting?._rdv === 'legacy',
      ok: rungs.filter(holdsSlot).map(({ relay }) => relay!.url), rx, recovering, rec: losses ?? 0,
      rungs: rungs.map((rung) => ({
        url: rung.relay?.url ?? null, k: rung.k, rank: rung.rank, on: rung.on, dead: rung.dead, slot: holdsSlot(rung), via: viaOf(rung), up: !!rung.base?.ready(),
      })),
    }
  },
  callMedia: async () => (await mediaOf(activeCall)?.figures()) ?? null,
}

export const driven = {
  callPreflight: () => callAssetsPreflight(true).then(() => true, (error: unknown) => `ERR ${messageOf(error)}`),
  callIds: () => hex(localRelayIds()),
  dropRelay(url: string): 'anon' | 'call' | false {
    const relay = relays.find((one) => one.url === url)
    const rung = activeCall?.meeting?._rungs.find((one) => one.on && one.relay?.url === url && one.base?.ready())
    const channel: RelayChannel | null | undefined = rung?.base ?? relay?.anonCh
    if (!channel?.ready()) return false
    channel.drop('test drop')
    return rung ? viaOf(rung) || 'anon' : 'anon'
  },
  callTxOff: (on: boolean) => onCall((call) => { call.isDumb = on }),
  callWantStep: (steps: number) => onCall((call) => mediaOf(call)?.askForLess(Math.trunc(steps))),

  callBlockTop: (n: number) => (faults.blocked = n),
  callAdvertiseNone: (on: boolean) => (faults.namesNone = on),
  callNoBridge: (on: boolean) => (faults.lacksBridge = on),
  callBridgeBreak: (on: boolean) => (faults.breaksBridge = on),
  callAsV1: (on: boolean) => (faults.isOld = on),
  callAgeSkew: (ms: number) => (faults.olderMs = ms),

  bgCalls(choice?: 'private' | 'fast') {
    if (choice) setBgCalls(choice)
    const fast = bgFast()
    return {
      mode: fast ? 'fast' : 'private', hiddenPoll: fast ? POLL_BG_FAST : POLL_BG, queueMult: fast ? 1 : ID_POLL_HIDDEN_MULT,
      ring: ringTimeout(), ringIn: RING_TIMEOUT_MAX, answer: callAnswerWait(),
    }
  },
}
