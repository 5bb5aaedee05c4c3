/** Giving the own picture to those who may see it: after a while, one at a time, and only so often. Any other request meets silence. */
import { HOUR_MS, MINUTE_MS, now, sleep, span } from '../../base/time.ts'
import { AV_MAX } from '../../media/index.ts'
import { sendFrame, withSendLock } from '../../messaging/index.ts'
import { anyReady } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey } from '../../state/types.ts'
import { loadFileBytes } from '../../store/index.ts'
import { may, save } from '../../vault/index.ts'
import { AV_CHUNKS, chunkFrame, packPicture } from './frames.ts'
import { avDelay, avServedRefund, avStats, exchange, servedKey, type Answer } from './memory.ts'
import { avShareOk } from './rules.ts'
import { avIdbHas, avRepaint } from './stored.ts'
import { avWire } from './wire.ts'

/** Answers to one contact for one version, and the time in which they count. */
const AV_SERVE_MAX = 6
const AV_SERVE_WIN = 6 * HOUR_MS
const AV_SERVE_GAP = MINUTE_MS
/** Between two answers, to anybody. */
const AV_GAP = 8000
const LOOK_MS = 4000
const DEFER_MS = 30_000
const DEFERS = 20

const mayAnswer = (key: PeerKey, tag: Hex): boolean =>
  state.myAvatar?.tag === tag && !state.myAvatar.review && avShareOk(key) && may('represent')

export function avOnReq(key: PeerKey, tag: Hex): void {
  if (!mayAnswer(key, tag) || !state._avHere) return
  const t = now()
  const id = servedKey(key, tag)
  let served = exchange._avServed.get(id)
  if (!served || t - served.at > span(AV_SERVE_WIN)) {
    served = { n: 0, at: t, last: 0 }
    exchange._avServed.set(id, served)
  }
  if (served.n >= AV_SERVE_MAX || t - served.last < span(AV_SERVE_GAP)) return
  if (exchange._avSendQ.some((answer) => answer.key === key)) return
  served.n++
  served.last = t
  exchange._avSendQ.push({ key, tag, due: t + avDelay(2000, 20_000), defer: 0 })
  void avPump()
}

let pumping = false
/** The end of the last answer. */
let lastSend = 0

async function avPump(): Promise<void> {
  if (pumping) return
  pumping = true
  try {
    while (exchange._avSendQ.length) await step()
  } finally {
    pumping = false
  }
}

async function step(): Promise<void> {
  const next = exchange._avSendQ.toSorted((a, b) => a.due - b.due)[0]!
  const t = now()
  const waitMs = Math.max(next.due - t, Math.min(lastSend, t) + span(AV_GAP) - t)
  // One with an earlier turn may join meanwhile.
  if (waitMs > 0) return sleep(Math.min(waitMs, span(LOOK_MS)))
  // What lies in the contact's queue lies in the record too: it must not grow by pictures.
  if (!anyReady('anonCh') || state.outFrames[next.key]?.length) {
    next.due = now() + span(DEFER_MS)
    if (++next.defer <= DEFERS) return
    leaveQueue(next)
    return avServedRefund(next)
  }
  leaveQueue(next)
  if (await avSendSet(next).catch(() => false)) avStats.served++
  else avServedRefund(next)
  lastSend = now()
}

function leaveQueue(answer: Answer): void {
  exchange._avSendQ = exchange._avSendQ.filter((other) => other !== answer)
}

/** True when all pieces went. Of anything less the other side makes nothing, and asks again. */
async function avSendSet({ key, tag }: Answer): Promise<boolean> {
  const mine = state.myAvatar
  if (!mine || !mayAnswer(key, tag)) return false
  const picture = await loadFileBytes(mine.id)
  if (!picture) {
    if (state.fileKey && (await avIdbHas(mine.id)) === false && state.myAvatar === mine) {
      state._avHere = false
      avRepaint(null)
    }
    return false
  }
  if (picture.length > AV_MAX) return false
  const blob = packPicture(picture, mine.mime)
  const whole = await withSendLock(key, async () => {
    for (let index = 0; index < AV_CHUNKS; index++) {
      if (state.myAvatar !== mine || !avShareOk(key)) return false
      if (!(await sendFrame(key, avWire(key, chunkFrame(tag, index, blob))))) return false
      // Its deposit did not end.
      if (state.outFrames[key]?.length) return false
    }
    return true
  })
  save('avatar')
  return whole
}
