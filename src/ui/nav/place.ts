/** Where in the lists the person is. Kept nowhere: every start begins at the chats. */

/** `feeds` holds two lists, see `feedTab`. `more` and `apps` as its page belong to the bottom bar, `calls` to the rail. */
export type NavTab = 'chats' | 'contacts' | 'feeds' | 'more' | 'calls' | 'apps'

export const place = {
  navTab: 'chats' as NavTab,
  feedTab: 'channels' as 'channels' | 'groups',
  /** The rail's Saved item was used last: it stays lit while the Saved chat is open. */
  railSaved: false,
  /** The settings lie over the lists. */
  settings: false,
}
