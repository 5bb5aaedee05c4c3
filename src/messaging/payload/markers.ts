/**
 * The first byte of a pairwise frame's body: below 0x20 it names the kind of frame, everything else is text.
 * Values are spoken by every build: add new ones, never reuse one. 0 and 19 to 31 are free.
 */
export const CTRL = 1
export const TIMED = 2
export const PSKSIG = 3
export const FILE = 4
export const PANIC = 5
export const WIPE = 6
export const GROUP = 7
export const CHANNEL = 8
export const CALL = 9
export const SERVICE = 10
export const CLEARCHAT = 11
export const REPLY = 12
export const READ = 13
export const TIMEDV = 14
export const MSGDEL = 15
export const AVATAR = 16
export const SYNC = 17
export const BELL = 18

/** Version bytes and flags that follow some markers. */
export const SERVICE_VER = 1
export const FWD_VER = 1
export const BELL_VER = 1
export const MSGDEL_MINE = 1

/** What a build tells its peers that it understands, one bit each, in the presence frame. */
export const CAP_DECOUPLE = 1
export const CAP_GROUP = 2
export const CAP_CALL = 4
export const CAP_READ = 8
export const CAP_AVATAR = 16
export const CAP_SYNC = 32
export const CAP_BELL = 64

/** Frames a person sees or asked for. They keep a contact's poll window wide. */
const USER_MARKERS = new Set([
  TIMED, FILE, PANIC, WIPE, GROUP, CHANNEL, CALL, SERVICE, CLEARCHAT, REPLY, TIMEDV, MSGDEL,
])

export function userFrame(body: Uint8Array): boolean {
  const first = body[0]
  return first !== undefined && (first >= 0x20 || USER_MARKERS.has(first))
}
