/**
 * Seals the alert while the account is open and a relay answers. It is a first message of its own, tied to no session:
 * whatever happens to the account later cannot put it out of step.
 */
import { enc, gConcat, hex, NOTHING, unhex } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { t } from '../../base/text.ts'
import { DAY_MS, now, since, withTimeout } from '../../base/time.ts'
import { readCard, type Card } from '../../contacts/index.ts'
import { send_initiate_queue_ext } from '../../core/index.ts'
import { extInit, fetchBundleFreshest, newMid, PANIC, wirePlain } from '../../messaging/index.ts'
import { borrowing, moreWork } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import { addrErrText, canonContact, linkParse, opensNames } from '../../store/index.ts'
import { queueIn, sosKnownFullAddr, sosQueue, sosTarget } from './address.ts'
import { isQueueGone } from './asking.ts'
import { loadSos, sosRun, storeSos, type Sos } from './record.ts'

/** A copy of the friend's account opens what was sealed in the eight weeks before it was made. */
const EARLIER_EACH_MS = 7 * 7 * DAY_MS
/** So old a copy may be that somebody goes back to. */
const OLDEST_COPY_MS = 26 * 7 * DAY_MS

/** What must still hold when the alert is ready: a background one loses against every later choice of the person. */
export type SosGuard = { gen: number; addr?: string; msg?: string }
/** `net`: nobody could be asked. "stale" is nothing to show. */
export type Baked = { ok: true; err?: undefined } | { ok?: undefined; err: string; net?: boolean; stale?: boolean }

export const sosGuard = ({ addr, msg }: Sos): SosGuard => ({ gen: sosRun.gen, addr, msg })

function sosGuardOk({ gen, addr, msg }: SosGuard): boolean {
  if (gen !== sosRun.gen) return false
  if (addr === undefined) return true
  const stored = loadSos({ soft: true })
  return !!stored && stored.addr === addr && stored.msg === msg
}

const panicPayload = (message: string): Uint8Array => gConcat(Uint8Array.of(PANIC), enc(message))

export async function bakeSos(address: string, message: string, guard?: SosGuard): Promise<Baked> {
  const to = recipient(address)
  if ('err' in to) return to
  const { card, addr } = to
  const found = await bundleFor(card)
  if ('err' in found) return found
  const made = sosTarget(card)
  const queue = sosQueue(card)
  const before = sameCall(addr, message, made)
  const mid = before?.mid ?? newMid()
  let request: Uint8Array
  try {
    // Without a one-time key, and outside of a shared secret: whoever went back to a copy of their account may have neither, and
    // nobody sends this again.
    const sealed = send_initiate_queue_ext(
      state.account!, card.sign, found.bundle, unhex(queue.id), unhex(queue.token), queue.pow,
      wirePlain(panicPayload(message)), extInit(mid), NOTHING, 0, false,
    )
    // Nobody can work on an alert later, and a relay asks for more while somebody floods the contact's queue.
    request = await moreWork(sealed.request) ?? sealed.request
    sealed.free()
  } catch {
    return { err: t('sos.errPrepare') }
  }
  const [asked, lent] = await Promise.all([queue.pow ? askedAbout(request, made) : {}, standIns()])
  if (guard && !sosGuardOk(guard)) return { err: 'stale', stale: true }
  const record = {
    alert: hex(request), earlier: earlierOf(before), addr, msg: message, sign: card.key, mid, made, madeAt: now(), ...asked, lent,
  }
  return storeSos(record) ? { ok: true } : { err: t('sos.errNoDevKey') }
}

/** What is stored, if it says the same to the same queue. */
function sameCall(addr: string, message: string, made: string): Sos | undefined {
  const before = loadSos({ soft: true })
  return before?.mid && before.addr === addr && before.msg === message && queueIn(before.made) === queueIn(made) ? before : undefined
}

/**
 * A friend who lost their phone goes back to a copy of some months, which opens only what was sealed before it was made. Whoever is
 * forced right then could not call otherwise. What goes is older than every copy, and so is the one that followed it.
 */
export function earlierOf({ alert, madeAt = 0, earlier = [] }: Sos = {}): NonNullable<Sos['earlier']> {
  const isWithin = (one: { madeAt: number } | undefined, ms: number): boolean => !!one && Math.abs(since(one.madeAt)) < ms
  const kept = earlier.filter((_, at) => !at || isWithin(earlier[at - 1], OLDEST_COPY_MS))
  return alert && !isWithin(kept[0], EARLIER_EACH_MS) ? [{ alert, madeAt }, ...kept] : kept
}

/** Once a day, and whenever it is another queue than before. One that seemed gone is asked about again each time. */
async function askedAbout(request: Uint8Array, made: string): Promise<Pick<Sos, 'askedAt' | 'gone'>> {
  const before = loadSos({ soft: true })
  const known = before && queueIn(before.made) === queueIn(made) ? { askedAt: before.askedAt, gone: before.gone } : {}
  if (known.askedAt !== undefined && !known.gone && since(known.askedAt) < DAY_MS) return known
  const gone = await isQueueGone(request)
  return gone === undefined ? known : { askedAt: now(), gone }
}

/** Their code comes late. Where it does not, nobody waits for it, and those that were named before stay. */
const standIns = (): Promise<string> =>
  withTimeout(borrowing.load().then((room) => room.standIns()), STAND_INS_MS).catch(() => loadSos({ soft: true })?.lent ?? '')
const STAND_INS_MS = 5000

function recipient(address: string): { card: Card; addr: string } | { err: string } {
  const link = linkParse(address)
  if (link?.ok && link.kind === 'name' && opensNames()) return { err: t('sos.nameGiven', { name: link.canon }) }
  const problem = addrErrText(link)
  if (!link || problem) return { err: problem ?? t('addr.invalid') }
  const given = readCard(link.canon)
  if (!given) return { err: t(link.kind === 'channel' || link.kind === 'locator' ? 'addr.notContact' : 'addr.invalid') }
  const full = given.q ? null : sosKnownFullAddr(link.canon)
  const card = full ? readCard(full)! : given
  if (card.key === state.myKey) return { err: t('addr.ownAddr') }
  if (!card.q) return { err: t('sos.needFull') }
  return { card, addr: canonContact(full ?? link.canon) || link.canon }
}

/** The live one. What an address brought along is a picture of its day, and better than nothing. */
async function bundleFor({ key, sign, bundle }: Card): Promise<{ bundle: Uint8Array } | { err: string; net?: boolean }> {
  const known = state.contacts[key]
  const least = known?.peerPq && !known.saved && !known.groupOnly ? known.peerPqGen ?? 0 : 0
  const live = await fetchBundleFreshest(sign, least)
  if (live.bundle) return { bundle: live.bundle }
  const kept = bundle ?? known?.cardBundle
  if (kept) return { bundle: unhex(kept) }
  return live.reached ? { err: t('sos.errNotFound') } : { err: t('sos.errOffline'), net: true }
}

/** From the sheet: whatever was being made before is dropped. Only what the disk has is ready: a killed browser forgets the rest. */
export async function sosSaveUser(address: string, message: string): Promise<Baked> {
  const baked = await bakeSos(address, message, { gen: ++sosRun.gen })
  return baked.ok && !(await device.kept()) ? { err: t('status.diskFull').replace('⚠ ', '') } : baked
}
