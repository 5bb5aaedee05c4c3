/** One field that finds people and messages. */

/** A chat opens, from wherever: the results give the list back. Never fails. */
export function leaveSearch(): void {}
