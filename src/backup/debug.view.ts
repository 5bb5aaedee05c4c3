/** The reminders and the copies of an account, for a script: it fills the stores, writes a copy, and looks at it from outside. */
import { b64enc } from '../base/base64.ts'
import { enc, hex, wipeBytes } from '../base/bytes.ts'
import { idbRun } from '../base/indexed.ts'
import { IDB_ARCH } from '../base/store-names.ts'
import { since } from '../base/time.ts'
import { ensureSaved } from '../contacts/index.ts'
import { seal_local, sha256 } from '../core/index.ts'
import { state } from '../state/state.ts'
import type { Hex, Message, PeerKey } from '../state/types.ts'
import {
  ageNow, bkLastCopy, bkSnooze, CHUNK_KEY, collectArch, collectFileBlobs, ensureFileKey, finalizeChunked, idbPutFile, loadFileBytes, newChunkedId, notedAt,
  storeFile,
} from '../store/index.ts'
import { deriveBackupKey, openRecord, parseRecord, saveNow } from '../vault/index.ts'
import { exportInner } from './account/inner.ts'
import { bkSealRecord, sealBundleWithPassword } from './account/seal.ts'
import { BK_SEAL, BK_STORES, type BackupHeader } from './container/format.ts'
import { bkBytes, bkEachRecord, bkManifest } from './container/pack.ts'
import { bkOpenHeader, bkWalk, type OpenedHeader } from './container/read.ts'
import { bkTiers } from './exporting/sinks.view.ts'
import { screens } from './ports.ts'
import { cards, mayAppear, openCard, rcardClose, rcardOpen } from './reminders/card.view.ts'
import { last, standing } from './reminders/moment.view.ts'
import { bkDue, PW_SNOOZE, pwDue, pwWant, SHOWN, dueReminder, type Reminder } from './reminders/schedule.ts'
// As a whole, or the build cuts this late file in two, and every page names one more.
import './room.view.ts'

const isShown = (card: Reminder): boolean => openCard()?.id === cards[card]().id
function show(card: Reminder): boolean {
  rcardClose()
  rcardOpen(cards[card]())
  return isShown(card)
}
const close = (card: Reminder): void => void (isShown(card) && rcardClose())

// ── A copy, looked at from outside ───────────────────────────────────────────────────────────────────────────────

type Digests = Record<string, Hex>

/** Derived once for all looks at one file: that takes seconds. */
let tested: { of: string; key: Uint8Array } | undefined
async function testKey(pw: string, { j, salt }: Pick<OpenedHeader, 'j' | 'salt'>): Promise<Uint8Array> {
  const of = JSON.stringify([pw, j.salt, j.kdf.m, j.kdf.t, j.kdf.p])
  if (tested?.of !== of) tested = { of, key: await deriveBackupKey(pw, salt, j.kdf) }
  // Whoever walks through a copy wipes the key that it was given.
  return tested.key.slice()
}

async function digest(): Promise<{ ok: boolean; n: number; bytes: number; map: Digests }> {
  const found = { ok: true, n: 0, bytes: 0, map: {} as Digests }
  for (const spec of BK_STORES) {
    const walked = await bkEachRecord(spec, undefined, async (batch) => {
      for (const [key, stored] of batch) {
        const value = bkBytes(stored)
        if (!value) continue
        found.map[`${spec.id}:${String(key)}`] = hex(sha256(value))
        found.n++
        found.bytes += value.length
      }
      return true
    })
    found.ok &&= walked.ok
  }
  return found
}

const fetched = async (url: string): Promise<Blob> => (await fetch(url)).blob()

function innerOf({ j }: { j: BackupHeader }, key: Uint8Array): Record<string, unknown> | undefined {
  try {
    const record = parseRecord(j.zelna)
    const inner = record && (JSON.parse(openRecord(record, key)) as Record<string, unknown>)
    return inner?.['account'] ? inner : undefined
  } catch {
    return undefined
  }
}

const byKey = (): [PeerKey, Message[]][] =>
  Object.entries(state.contacts).sort(([a], [b]) => (a < b ? -1 : 1)).map(([key, { messages }]) => [key, messages])
const UNIT = '\u001f'
const RECORD = '\u001e'

export const open = {
  bkCard: () => ({
    open: isShown('backup'), block: standing() ?? null, due: bkDue(ageNow()), on: mayAppear('backup'),
    snooze: { at: bkSnooze().at, n: bkSnooze().times }, shown: notedAt(SHOWN.backup), last: bkLastCopy(), calm: since(last.back),
  }),
  pwCard: () => ({
    open: isShown('password'), block: standing() ?? null, due: pwDue(ageNow()), want: pwWant(), on: mayAppear('password'),
    snooze: notedAt(PW_SNOOZE), shown: notedAt(SHOWN.password), first: dueReminder(ageNow(), () => true) === 'password',
  }),
  bkTiers,
}

export const driven = {
  bkCardShow: () => show('backup'),
  bkCardClose: () => close('backup'),
  pwCardShow: () => show('password'),
  pwCardClose: () => close('password'),

  bkManifest: () => bkManifest(),
  bkSinkSW: (name: string, abort = { on: false }) => screens.streamToDisk(name, abort),
  bkTestKey: testKey,
  async bkSeed(n: number, size: number, store?: string, ref = false) {
    const stored = Math.max(BK_SEAL + 1, Math.trunc(size))
    const plain = new Uint8Array(stored - BK_SEAL)
    const id = newChunkedId()
    const isArchive = store === 'arch'
    const key = ensureFileKey()
    let wrote = 0
    for (let i = 0; i < n; i++) {
      for (let j = 0; j < 64; j++) plain[(7 * i + 101 * j) % plain.length] = (i + j) % 256
      const value = seal_local(key, plain)
      const isKept = isArchive
        ? (await idbRun(IDB_ARCH(), 'arch', 'readwrite', (records) => void records.put(value, `${id}/${String(i).padStart(12, '0')}`))).ok
        : await idbPutFile(CHUNK_KEY(id, i), value)
      if (isKept) wrote++
    }
    let extra = 0
    const whole = wrote * plain.length
    if (ref && !isArchive && wrote && (await finalizeChunked(id, wrote, 'application/octet-stream', whole))) {
      extra = 1
      const { messages } = ensureSaved()
      messages.push({
        who: 'me', ts: 1_600_000_000_000 + messages.length, id: `k${id}`,
        file: { id, name: `${id}.bin`, mime: 'application/octet-stream', size: whole, chunks: wrote },
      })
      saveNow('debug')
    }
    return { ok: wrote === n, wrote, extra, id, size: stored }
  },
  bkDigest: digest,
  async bkVerify(url: string, pw: string) {
    const file = await fetched(url)
    const header = await bkOpenHeader(file)
    if (!header.ok) return { stage: 'header', err: header.err }
    const { j } = header
    if (parseRecord(j.zelna)?.salt !== j.salt) return { stage: 'record', err: 'rec-salt' }
    const key = await testKey(pw, header)
    const inner = innerOf(header, key)
    if (!inner) return { stage: 'record', err: 'open' }
    const { map } = await digest()
    const seen = new Set<string>()
    let [records, mismatched] = [0, 0]
    const walk = await bkWalk(file, header, key, async (store, name, value) => {
      const identity = `${store}:${name}`
      records++
      if (seen.has(identity) || map[identity] !== hex(sha256(value))) mismatched++
      seen.add(identity)
    })
    const missing = Object.keys(map).filter((identity) => !seen.has(identity))
    return {
      stage: 'done', fileSize: file.size, declared: j.size, hdr: { v: j.v, frame: j.frame, frames: j.frames, records: j.records, bytes: j.bytes },
      walk, records, mismatched, missing: missing.length, missingKeys: missing.slice(0, 5), innerKeys: Object.keys(inner).length,
    }
  },
  async bkWalkOnly(url: string, pw: string) {
    const file = await fetched(url)
    const header = await bkOpenHeader(file)
    if (!header.ok) return { stage: 'header', err: header.err }
    const key = await testKey(pw, header)
    const recOk = !!innerOf(header, key)
    let records = 0
    const walk = await bkWalk(file, header, key, async () => void records++)
    return { stage: 'done', recOk, fileSize: file.size, declared: header.j.size, walk, records }
  },
  async bkSeedMsgs(n: number) {
    const { messages } = ensureSaved()
    let files = 0
    for (let i = 0; i < n; i++) {
      const base = { ts: 1_700_000_000_000 + i, id: `m${i}` }
      if (i % 5 !== 4) {
        messages.push({ ...base, who: i % 2 ? 'me' : 'them', text: `сообщение ${i} ✓ ${'x'.repeat(i % 37)}` })
        continue
      }
      const bytes = Uint8Array.from({ length: 1024 + 7 * i }, (_, j) => (31 * i + j) % 256)
      const id = await storeFile(bytes)
      if (!id) continue
      messages.push({ ...base, who: 'me', file: { id, name: `f${i}.bin`, mime: 'application/octet-stream', size: bytes.length } })
      files++
    }
    saveNow('debug')
    return { messages: messages.length, files }
  },
  bkMsgDigest() {
    // Whose a message is stands as `me` in old records.
    const rows = byKey().flatMap(([key, messages]) => messages.map(({ who, me, ts, text, file, id }: Message & { me?: boolean }) =>
      [key, who ?? (me ? 'me' : ''), (ts ?? 0) | 0, text ?? '', file?.id ?? '', file?.size ?? 0, id ?? ''].join(UNIT)))
    return { contacts: Object.keys(state.contacts).length, messages: rows.length, sha: hex(sha256(enc(rows.join(RECORD)))) }
  },
  async bkFileCheck() {
    const parts: string[] = []
    let gone = 0
    for (const { file } of byKey().flatMap(([, messages]) => messages)) {
      if (!file?.id) continue
      const bytes = await loadFileBytes(file.id)
      if (!bytes) gone++
      parts.push(bytes ? [file.id, bytes.length, hex(sha256(bytes))].join(':') : `${file.id}:gone`)
    }
    return { n: parts.length, gone, sha: hex(sha256(enc(parts.join('|')))) }
  },
  /** What leaves this device with the account. */
  exportInnerKeys: (optical?: boolean) => Object.keys(JSON.parse(exportInner(!!optical)) as object),
  exportSeedHist: () => (JSON.parse(exportInner(false)) as { seedHist?: object }).seedHist ?? {},
  bkV2Bundle: (pw: string) => sealBundleWithPassword(pw, false),
  async bkV3Bundle(pw: string, sealed = false): Promise<string> {
    const { rec, key } = await bkSealRecord(pw, false)
    const lists = { files: await collectFileBlobs(), arch: await collectArch() }
    const rest = sealed ? { blobs: b64enc(seal_local(key, enc(JSON.stringify(lists)))) } : lists
    wipeBytes(key)
    return JSON.stringify({ v: 3, zelna: rec, status: state.selfStatus, ...rest })
  },
}
