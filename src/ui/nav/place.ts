/** Where in the lists the person is. Kept nowhere: every start begins at the chats. */

/** `more` belongs to the bar of a phone: a wide window has its rail. */
export type NavTab = 'chats' | 'contacts' | 'more'

export const place = {
  navTab: 'chats' as NavTab,
  /** The rail's Saved item was used last: it stays lit while the Saved chat is open. */
  railSaved: false,
  /** The settings lie over the lists. */
  settings: false,
}
