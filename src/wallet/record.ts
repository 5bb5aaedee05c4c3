/**
 * What the account's record holds of its money, and whether it is this device's own copy. It rides every backup; a copy that was
 * taken in sends nothing by itself, since another device may have sent it already.
 */
import { bytesEq, enc, gConcat, hex, HEX32, unhex } from '../base/bytes.ts'
import { randomBytes, sha256 } from '../core/index.ts'
import { keepField, namesRecord } from '../names/index.ts'
import { nsIdb } from '../store/index.ts'
import { saveAhead } from '../vault/index.ts'
import type { Trace } from './account/spend.ts'

/** A voucher that was entered. It stays until the log says how it ended, or its code proves to be of no use. */
export interface CodeEntry {
  c: string
  /** Unix seconds: when it was entered. */
  e: number
  /** Its move may have left. */
  s?: Trace
  /** Once its note is in the log. */
  v?: number
  l?: number
}

/** Why a transfer ended that may have left, here or elsewhere: no relay said that it has it. */
export const CUT = 'cut'
/** No more stays of a transfer than its sum. */
export const ended = (err: string): Pick<Line, 'err' | 'code' | 'check' | 'memo' | 'ack'> => ({ err, code: '', check: '', memo: '', ack: 0 })

/** A transfer on its way. Once it may have left nothing stays but its sum. */
export interface Line {
  id: string
  code: string
  check: string
  amount: string
  memo: string
  ack: number
  /** Unix seconds of the press. */
  at: number
  /** Why it ended. */
  err?: string
  /** Of the payment, once it may have left. */
  s?: Trace
}

export interface WalletRecord {
  v: 1
  /** The network that its money began in. */
  chain: string
  /** Writes so far: tells an older copy. */
  g: number
  /** When a copy from elsewhere was taken in. */
  r?: number
  /** Codes that counted as handed out when a copy was taken in. */
  n?: number
  /** The account. */
  b: string
  /** Receipts, vouchers, transfers, and what happened. */
  q?: string[]
  p?: CodeEntry[]
  i?: Line[]
  x?: HistoryLine[]
  /** So much of the log was looked through for what others paid. */
  h?: number
  /** Unix seconds: small notes become one then. */
  m?: number
  /** Of the network before, which this one knows nothing of: codes that were entered there are money again with a page of that one. */
  away?: WalletRecord
}

export interface HistoryLine {
  id: number
  dir: 'in' | 'out'
  kind: 'pay' | 'gift' | 'claim' | 'received' | 'gift_in' | 'reward' | 'refund'
  state: 'flight' | 'final' | 'lost'
  at: number
  v: string
  fee: string
  /** The code that was paid to. */
  to?: string
  memo?: string
  /** Until the log says how it ended. */
  s?: Trace
}

const MARK = 'w2/mark'
const LABEL = 'zelna wallet device mark'

/** `newer`: written by a later version. Nobody opens it, and nobody writes over it. */
export function readRecord(chain: Uint8Array): WalletRecord | 'newer' | undefined {
  const stored = namesRecord().nsWallet2 as Partial<WalletRecord> | undefined
  if (stored === undefined) return undefined
  if (stored.v !== 1 || typeof stored.b !== 'string') return 'newer'
  return [stored as WalletRecord, stored.away].find((one) => one?.chain === hex(chain))
}

/** What has to stay beside a new record. */
function awayFrom({ chain }: WalletRecord): WalletRecord | undefined {
  const { away, ...stored } = (namesRecord().nsWallet2 ?? {}) as Partial<WalletRecord>
  return stored.chain === chain ? away : stored.v === 1 ? (stored as WalletRecord) : undefined
}

/** Made only where there is none: with what cannot be read nothing is made in its place. */
export function readMaster(): Uint8Array | undefined {
  const { nsMaster } = namesRecord()
  if (nsMaster !== undefined) return HEX32.test(nsMaster) ? unhex(nsMaster) : undefined
  const fresh = randomBytes(32)
  return keepField('nsMaster', hex(fresh)) ? fresh : undefined
}

const markOf = (master: Uint8Array, chain: Uint8Array): Uint8Array => sha256(enc(LABEL), master, chain).subarray(0, 8)

/** Whether this device wrote that copy last. A store that gives no answer is no reason to take it for another's. */
export async function isOwnCopy({ g }: WalletRecord, master: Uint8Array, chain: Uint8Array): Promise<boolean> {
  // What waits to be sent would be dropped: the next try may hear more.
  if (!(await nsIdb.keys(MARK))) throw new Error('the store of names does not answer')
  const mark = await nsIdb.get(MARK)
  return mark?.length === 12 && bytesEq(mark.subarray(0, 8), markOf(master, chain)) && new DataView(mark.buffer, mark.byteOffset).getUint32(8) <= g
}

/** True once it is on the disk: nothing leaves before. What stood there stays where the disk refuses. */
export async function writeRecord(written: WalletRecord, master: Uint8Array, chain: Uint8Array, besides: () => void = () => {}): Promise<boolean> {
  const before = namesRecord().nsWallet2
  const away = awayFrom(written)
  // Whoever keeps no history keeps none of earlier networks either.
  const record = { ...written, ...(away && { away: { ...away, ...(namesRecord().nsW2Hist === false && { x: [] }) } }) }
  if (!keepField('nsWallet2', record)) return false
  besides()
  if (!(await saveAhead('names'))) {
    // Only this one's change goes back: another may have been written meanwhile.
    if (namesRecord().nsWallet2 === record) keepField('nsWallet2', before)
    return false
  }
  const count = new Uint8Array(4)
  new DataView(count.buffer).setUint32(0, record.g)
  await nsIdb.put(MARK, gConcat(markOf(master, chain), count))
  return true
}
