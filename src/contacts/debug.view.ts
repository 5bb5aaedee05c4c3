/** What the client knows of people and of the ways to the own account, and what a script does with them. */
import { hex } from '../base/bytes.ts'
import { my_queue_id, queue_card_ext } from '../core/index.ts'
import { el } from '../kit/index.view.ts'
import { conversationKind, idIn } from '../state/keys.ts'
import { state } from '../state/state.ts'
import type { Contact, PeerKey } from '../state/types.ts'
import {
  addrErrText, addrOf, canon, cardOf, colorOf, colorOfKey, keyNamed, linkAddr, linkParse, nameOf,
} from '../store/index.ts'
import { readCard } from './add.ts'
import { pictures } from './avatars/debug.view.ts'
import { myCardText } from './card.ts'
import { showCardQR } from './card-qr.view.ts'
import { mintInvite, revokeInvite } from './invites.ts'
import { renderInvites } from './invites.view.ts'
import { wlSyncProfile } from './profile.view.ts'
import { deleteContact } from './remove.ts'
import { takeRequest, type StrangersRequest } from './requests.ts'
import { selectContact } from './select.ts'
import { parkWebAdd, webAddPending } from './visitor.ts'
import { mintWebLink, WL_PATH, webLinks, webLinkText, wlCame, wlRevoke } from './weblinks.ts'

const people = (): [PeerKey, Contact][] => Object.entries(state.contacts).filter(([, c]) => !c.saved)
/** Without a key: whose chat is open. */
const held = (key: PeerKey | null = state.selected): Contact | undefined =>
  (key !== null && Object.hasOwn(state.contacts, key) ? state.contacts[key] : undefined)

function select(key: PeerKey): boolean {
  selectContact(key)
  return state.selected === key
}

const orEmpty = (make: () => string): string => {
  try {
    return make()
  } catch {
    return ''
  }
}

export const open = {
  hasCardBundle: () => people().filter(([, c]) => c.cardBundle).length,
  queuedCount: () => people().filter(([, c]) => c.q).length,
  linkParse(text: string) {
    const link = linkParse(text)
    return link && { ...link, hasStart: link.has_start }
  },
  addrKind: (text: string) => linkAddr(text)?.kind ?? '',
  canon,
  addErrFor: (text: string) => addrErrText(linkParse(text)),
  wlParse(text: string) {
    const link = linkAddr(text)
    return link?.form === 'mirror' ? link.canon : null
  },
}

export const driven = {
  // Finding and opening people
  contactKeys: () => people().map(([key]) => key),
  contactKey: keyNamed,
  soleContactKey: () => people()[0]?.[0] ?? null,
  openByName(name: string): boolean {
    const key = keyNamed(name)
    if (key) selectContact(key)
    return !!key
  },
  openKey: (key: PeerKey) => !!held(key) && select(key),
  selectKey: select,
  curView() {
    const key = state.selected
    const kind = key === null ? undefined : conversationKind(key)
    return { group: kind === 'group' ? idIn(key!) : null, contact: kind === 'person' || kind === 'notes' ? key : null, channel: kind === 'channel' ? idIn(key!) : null }
  },
  deleteContact(key: PeerKey): true {
    deleteContact(key)
    return true
  },
  contactView(key?: PeerKey) {
    const c = held(key)
    return c ? {
      name: c.name, nameOf: nameOf(c), card: c.card ?? null, cardOf: c.saved ? '' : cardOf(c), addr: addrOf(c), color: colorOf(c),
      legacyColor: c.sign ? colorOfKey(c.sign) : colorOf(c),
    } : null
  },
  contactCard: (key: PeerKey) => held(key)?.card ?? null,
  contactHasQueue: (key: PeerKey) => !!held(key)?.q,
  isUnknown: (key: PeerKey) => !!held(key)?.unknown,
  viaLabel(key?: PeerKey) {
    const label = held(key)?.viaLabel
    return label == null ? null : label >>> 0
  },
  viaNick: (key?: PeerKey) => held(key)?.viaNick ?? null,
  nsIntroIn: (request: StrangersRequest) => takeRequest(request),

  // The own address, its queues and invitations
  card: myCardText,
  extCard: () => orEmpty(() => queue_card_ext(state.account!, 0n, true)),
  myQueueId: () => orEmpty(() => hex(my_queue_id(state.account!, 0n))),
  keyForCard(card: string): PeerKey | null {
    try {
      return readCard(card)?.key ?? null
    } catch {
      return null
    }
  },
  mintInvite: (name?: string) => mintInvite(name),
  async revokeInvite(label: number): Promise<boolean> {
    const kept = await revokeInvite(label)
    renderInvites()
    return kept
  },
  invites: () => state.invites.map(({ label, name, created, kind, pow }) => ({ label, name, created, kind, pow })),
  wlMint: (name?: string) => mintWebLink(name)?.label ?? null,
  wlLinks: () => webLinks().map((link) => ({ label: link.label, name: link.name, url: webLinkText(link), came: wlCame(link).length, pow: link.pow })),
  async wlRevoke(label: number): Promise<boolean> {
    const link = webLinks().find((one) => one.label === label)
    const gone = !!link && (await wlRevoke(link))
    wlSyncProfile()
    return gone
  },
  /** As if the page had been opened by this person's link. */
  webAddSeed: (card: string) => parkWebAdd(WL_PATH, card) && !!webAddPending(),
  async showCardQR(card: string, title?: string): Promise<string> {
    await showCardQR(card, title)
    const box = el('cardQrBox')
    return box?.querySelector('canvas, img') ? 'img' : box?.textContent || 'none'
  },

  ...pictures,
}
