/** What a post may hold: its owner keeps to it, and readers take no more. */

/** Characters of its words. */
export const MAX_POST_TEXT = 8192
