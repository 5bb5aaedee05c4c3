/** One voice, read by many: its owner has the composer, everybody else reads. */
import { markDirty, toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { DAY_MS, now } from '../../../base/time.ts'
import {
  chanColor, channelPictureUrl, healChannelOnRelays, healNotes, leaveChannel, myChannels, pollOneChannel, sendPost,
} from '../../../channels/index.ts'
import { openChannelMenu } from '../../../channels/index.view.ts'
import {
  bringIn, previewText, type Conversation, type ConversationOwner, type Face, type MenuPlace, type PreparedFile,
  type RowLook, type Typed,
} from '../../../chats/index.ts'
import { paintBanner } from '../../../chats/index.view.ts'
import { iconNode, make, showListMenu } from '../../../kit/index.view.ts'
import { channelKey, idIn } from '../../../state/keys.ts'
import { state } from '../../../state/state.ts'
import type { ChannelPost, ChannelRecord, ConversationKey, Message, PeerKey } from '../../../state/types.ts'
import { mayChange, save } from '../../../vault/index.ts'
import { channelRow } from '../../list/channel-row.view.ts'

const messageOf = (post: ChannelPost, owned: boolean): Message => ({
  who: owned ? 'me' : 'them', id: `c${post.shell ?? post.i}`, ts: post.ts, text: post.text, post, ...(post.pend && { pending: true }),
})

/** A second press while the first post is being kept is no second post. */
const busy = new Set<ConversationKey>()

class Channel implements Conversation {
  readonly key: ConversationKey
  #messages: Message[] | undefined
  constructor(readonly c: ChannelRecord) {
    this.key = channelKey(c.id)
  }

  get title(): string { return this.c.name || t('chan.title') }
  get face(): Face { return { color: chanColor(this.c), icon: 'channel', picture: channelPictureUrl(this.c) } }
  get messages(): readonly Message[] { return (this.#messages ??= this.c.posts.map((post) => messageOf(post, this.c.owned))) }

  readonly place = 'listed'
  readonly tab = 'channels'
  readonly pinned = 0
  get lastAt(): number { return this.c.posts.at(-1)?.ts ?? 0 }
  get unread(): number { return this.c.unread }
  markRead(): boolean {
    const had = this.c.unread > 0
    this.c.unread = 0
    return had
  }
  get draft(): string { return this.c.draft ?? '' }
  set draft(text: string) { this.c.draft = text }
  get preview(): string {
    const last = this.messages.at(-1)
    return last ? previewText(last) : t('chan.noPosts')
  }
  row(look?: RowLook): unknown { return channelRow(this.c, this, look) }
  rowMenu({ x, y, owner }: MenuPlace): void {
    showListMenu(x, y, [
      [t('chan.clear'), () => this.#clear(), { icon: 'clear' }],
      [t('chan.menu'), () => openChannelMenu(this.c.id), { icon: 'info' }],
    ], { focus: !!owner, ...(owner && { owner }) })
  }
  /** Relays give it again with the next poll. What was not published yet exists only here. */
  #clear(): void {
    if (!mayChange()) return
    Object.assign(this.c, { posts: this.c.posts.filter(({ pend, lost }) => pend || lost), cursor: 0, unread: 0 })
    save('chan-clear')
    markDirty('chat', 'contacts')
    toast(t('toast.cacheCleared'))
  }
  isCalled(wanted: string): boolean { return this.title.toLowerCase().includes(wanted) }

  get status(): Conversation['status'] {
    const { owned, subCount, outq = [] } = this.c
    const readers = subCount === null ? '' : t('chan.subsN', { n: subCount })
    const parts = owned ? [t('chan.yoursHdr'), readers, outq.length ? t('chan.queuedN', { n: outq.length }) : ''] : [readers || t('chan.title')]
    return { line: parts.filter(Boolean).join(' · ') }
  }
  get #isThin(): boolean { return this.c.owned && now() - (this.c.healHint ?? 0) < DAY_MS }
  get tools(): readonly string[] { return this.c.suspect || this.#isThin || healNotes.has(this.c.id) ? ['chBanner'] : [] }
  paintTools(): void {
    const { id, suspect } = this.c
    const words = suspect ? t('chan.chainBroken') : this.#isThin ? t('chan.healHint') : healNotes.get(id) ?? ''
    const offers = !suspect && this.#isThin
    paintBanner(`${id} ${words}`, () => [make('p', 'words', words), ...(offers ? [this.#restore()] : [])])
  }
  #restore(): HTMLElement {
    const button = make('button', 'btn', t('chan.restore'))
    button.type = 'button'
    button.addEventListener('click', () => {
      this.c.healHint = 0
      markDirty('chat')
      void healChannelOnRelays(this.c)
    })
    return button
  }
  about(): void { void openChannelMenu(this.c.id) }
  readonly members: readonly PeerKey[] = []
  speaker(m: Message): string { return m.who === 'me' ? t('reply.you') : this.title }
  none(): Node[] { return [iconNode('channel'), make('p', '', t(this.c.owned ? 'chan.noPostsOwner' : 'chan.empty'))] }

  get send(): Conversation['send'] {
    return this.c.owned ? async ({ text, taken }: Typed) => {
      if (busy.has(this.key)) return
      busy.add(this.key)
      try {
        if (await sendPost(this.c.id, text)) taken()
      } finally {
        busy.delete(this.key)
      }
    } : undefined
  }
  get sendFile(): Conversation['sendFile'] {
    return this.c.owned ? (file: PreparedFile) => sendPost(this.c.id, '', [file]) : undefined
  }
  get sendTogether(): Conversation['sendTogether'] {
    return this.c.owned ? (text: string, files: readonly PreparedFile[]) => sendPost(this.c.id, text, files) : undefined
  }
  takes(what: 'message' | 'address'): boolean { return what === 'address' && this.c.owned }
  readonly canReply = false
}

export const channels: ConversationOwner = {
  all: () => myChannels().map((c) => new Channel(c)),
  find(key) {
    const c = state.channels[idIn(key)]
    return c && !c.purge ? new Channel(c) : undefined
  },
  open(key) {
    const c = state.channels[idIn(key)]
    if (!c) return
    leaveChannel()
    bringIn(key, () => (c.unread = 0))
    void pollOneChannel(c)
  },
}
