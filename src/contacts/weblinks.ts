/**
 * Links by which anybody can write first, also without an account. The address rides behind the "#", which browsers send
 * to no server. Each link has a queue of its own, so it can be taken back, and whoever came by it is known.
 */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { queue_card } from '../core/index.ts'
import { state } from '../state/state.ts'
import type { Contact, InviteRecord, PeerKey } from '../state/types.ts'
import { canon } from '../store/index.ts'
import { mayChange } from '../vault/index.ts'
import { randLabel, registerInvite, revokeInvite, saveInvites } from './invites.ts'

export const WL_PATH = '/add'
const NAME_CHARS = 40

export interface WebLink extends InviteRecord {
  name: string
  /** Its name is only the words for that, as they were when it was made. */
  unnamed?: true
  created: number
  kind: 'web'
  pow: true
}

/** Oldest first. */
export const webLinks = (): WebLink[] => state.invites.filter((invite): invite is WebLink => invite.kind === 'web')

/** Made in one go, so that a share sheet may follow the same tap. */
export function mintWebLink(name = ''): WebLink | null {
  if (!mayChange('post')) return null
  const called = name.trim().slice(0, NAME_CHARS)
  const named = called ? { name: called } : { name: t('wl.defaultName'), unnamed: true as const }
  const link: WebLink = { label: randLabel(), ...named, created: now(), kind: 'web', pow: true }
  void saveInvites([...state.invites, link])
  void registerInvite(link.label)
  return link
}

export const linkName = ({ name, unnamed }: WebLink): string => (unnamed || !name ? t('wl.defaultName') : name)

/** The address in the link says that its queue wants proof of work, or relays would turn the visitor away. */
export function webLinkText(link: WebLink): string {
  const card = queue_card(state.account!, BigInt(link.label), true)
  return `${siteOrigin()}${WL_PATH}#${canon(card) || card}`
}

/** Where the client is served for everybody: a shell's own origin leads nowhere. */
export function siteOrigin(): string {
  const { ZELNA_SITE_URL, location } = globalThis as { ZELNA_SITE_URL?: string; location?: { origin: string } }
  return ZELNA_SITE_URL?.replace(/\/+$/, '') || (location?.origin ?? '')
}

/** Who wrote first by this link. */
export const wlCame = (link: WebLink): [PeerKey, Contact][] =>
  Object.entries(state.contacts).filter(([, c]) => !c.saved && c.viaLabel === link.label)

/** True once it is gone for good. Otherwise the person was told why. */
export async function wlRevoke(link: WebLink): Promise<boolean> {
  if (!mayChange('represent')) return false
  const kept = await revokeInvite(link.label)
  if (!kept) toast(t('status.quotaStop'))
  return kept
}

/** For the line in the chat that says by which invite somebody came. */
export function inviteOf(label: number): { name?: string; web: boolean } | undefined {
  const invite = state.invites.find((known) => known.label === label)
  return invite && { ...(invite.name && !invite['unnamed'] ? { name: invite.name } : {}), web: invite.kind === 'web' }
}
