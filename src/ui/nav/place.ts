/** Where in the lists the person is. Kept nowhere: every start begins at the chats. */

/** `more` belongs to the bar of a phone, `calls` to the rail of a wide window. */
export type NavTab = 'chats' | 'contacts' | 'channels' | 'groups' | 'more' | 'calls' | 'apps'

/** Lists of one kind of conversation. */
export const isFeed = (tab: NavTab): boolean => tab === 'channels' || tab === 'groups'

export const place = {
  navTab: 'chats' as NavTab,
  /** The rail's Saved item was used last: it stays lit while the Saved chat is open. */
  railSaved: false,
  /** The settings lie over the lists. */
  settings: false,
}
