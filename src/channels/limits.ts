/** What a post may hold: its owner keeps to it, and readers take no more. */

/** One post must not start thousands of requests. */
export const MAX_MEDIA_PER_POST = 12
/** Characters of its words. */
export const MAX_POST_TEXT = 8192
