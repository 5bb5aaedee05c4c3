/**
 * Files in groups: laid on the relays once, read by everybody. Their link goes to each member like a text, under a number that it
 * takes when it goes, since members forget which older ones they heard. What was said while the file was on its way still stands
 * below it: the link names the first of it.
 */
import { dec } from '../base/bytes.ts'
import { markDirty, toast } from '../base/screens.ts'
import { now } from '../base/time.ts'
import type { PreparedFile } from '../chats/index.ts'
import {
  checkLink, fetchByItself, fileOf, hasFile, messageOf, plugFiles, recordOf, sendAgain, sendPicked, sendTo, type Addressee, type OutRecord,
} from '../files/index.ts'
import { groupKey, idIn } from '../state/keys.ts'
import { isKept } from '../state/membership.ts'
import { say } from '../state/notes.ts'
import { state } from '../state/state.ts'
import type { GroupRecord, Hex, Message, PeerKey } from '../state/types.ts'
import { markOwed } from '../store/index.ts'
import { safeMeta, save } from '../vault/index.ts'
import type { GroupFrame } from './frames.ts'
import { recipients } from './members.ts'
import { append, hear, number, retryGroupMessage, silenced, stampTimer, startTimer } from './talk.ts'
import { flushGroups } from './duties.ts'

/** True once it is on its way. False: nothing left, and the person was told why. A picked file is cleaned first. */
export async function sendGroupFile(gid: Hex, file: PreparedFile | File): Promise<boolean> {
  const g = state.groups[gid]
  const refusal = silenced(g)
  if (refusal) {
    toast(refusal)
    return false
  }
  return file instanceof File ? sendPicked(groupOfFiles(g!), file) : sendTo(groupOfFiles(g!), file)
}

const groupOfFiles = (g: GroupRecord): Addressee => ({
  k: groupKey(g.id),
  messages: () => (state.groups[g.id] === g ? g.messages : undefined),
  add: () => append(g, {}),
  dress(m) {
    m.from = state.myKey
    stampTimer(g, m)
    // It may take longer to go than it is to be seen.
    delete m.expiry
  },
  tell: (why) => toast(say(why)),
  timer: g.disappearTtl ?? 0,
})

/** The same link again while the file lies on the relays, otherwise a new upload from the copy on this device. */
export async function retryGroupFile(gid: Hex, m: Message): Promise<void> {
  const g = state.groups[gid]
  if (!g || silenced(g)) return
  const record = recordOf(m.id)
  if (record?.meta['fm']) return retryGroupMessage(gid, m)
  if (record) return
  await sendAgain(groupOfFiles(g), m)
}

// ── What files ask of groups ─────────────────────────────────────────────────────────────────────────────────────

const groupOf = ({ k }: OutRecord): GroupRecord | undefined => state.groups[idIn(k)]

async function groupLink(record: OutRecord, fm: string): Promise<'gone' | 'wait' | null> {
  const g = groupOf(record)
  const m = messageOf(record)
  if (!g || !m || !isKept(g)) return 'gone'
  if (g.adrift) return 'wait'
  const members = recipients(g)
  record.meta['fm'] = fm
  const next = g.messages.slice(g.messages.indexOf(m) + 1).find(({ who, ctr }) => who === 'me' && ctr)?.ctr
  if (next) record.meta['next'] = next
  record.ph = 2
  record.at = now()
  record.need = members
  number(g, m)
  startTimer(m)
  markOwed(m, members)
  save('group-file')
  markDirty('chat', 'contacts')
  void flushGroups()
  return null
}

/** Who left is not waited for. Who never says so keeps the file on the relays until its time is over. */
function groupGot(record: OutRecord): boolean {
  const g = groupOf(record)
  if (!g || !isKept(g)) return true
  // Until the creator's device is back, nobody can tell who belongs to it.
  return !g.adrift && !!record.need?.length && record.need.every((k) => record.got?.includes(k) || !g.roster.includes(k))
}

export function joinGroupFiles(): void {
  plugFiles({ groupLink, groupGot })
}

// ── A member's link ──────────────────────────────────────────────────────────────────────────────────────────────

export function hearFile(g: GroupRecord, sender: PeerKey, frame: GroupFrame): void {
  hear(g, sender, frame, ({ content }) => {
    let meta: Record<string, unknown>
    try {
      meta = safeMeta(JSON.parse(dec(content)))
    } catch {
      return undefined
    }
    const link = checkLink(meta['fm'], meta['size'])
    if (!link || hasFile(g.messages, link.id)) return undefined
    return { loc: { ...link }, file: fileOf(meta), next: Number(meta['next']) || undefined }
  }, fetchByItself)
}
