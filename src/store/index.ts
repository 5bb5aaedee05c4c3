/** What is kept and shown of people and messages: what other folders may call. */
export { plugStore, type StorePorts } from './ports.ts'

// Lines of a conversation
export { addMessage, ensureContact } from './messages.ts'
export { armSweep, DISSOLVE_MS, dissolving, sweepExpired } from './expiry.ts'

// Older history, and what goes when the store is full
export { archForget, archiveSweep, capMessages, loadOlder, RECENT_CAP, REQ_AGE } from './history.ts'
export { archDelete, archDelMsg, archDropMsgId, archFind } from './archive.ts'
export { pruneForQuota } from './prune.ts'

// Stored files
export { ensureFileKey, idbDelFile } from './files.ts'

// People: names, addresses, colours
export { addrOf, cardOf, nameOf, nameOfKey, queueCardOf, short } from './names.ts'
export { addrErrText, canon, canonContact, linkAddr, linkParse, openNameRef, type ParsedLink } from './links.ts'
export { avatarColor, colorOf, colorOfKey, initials, myColor } from './look.ts'

// Times in words
export { dateSepLabel, dayKey, fmtDur, listTime, relTime } from './times.ts'

// The account's age
export { acctAged, acctBorn, ageNow, ageTimerArm, BORN_KEY, freshEmpty } from './age.ts'
