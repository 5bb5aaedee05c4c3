/**
 * Files between people. One leaves in sealed pieces, each to two relays; its link goes into the chat once all are there; the
 * other side fetches the pieces, checks the whole and lets the relays forget it. Read sending/send.ts, then
 * receiving/download.ts; engine/ touches the bytes, on a thread of its own. older/ serves clients whose core knows no mail.
 */
export type * from './types.ts'

// Sending to people: `sendFile(key, file)`, as it was picked or already prepared. Groups say by an `Addressee` what differs.
export { cleanAgain, prepareFile } from './cleaning.ts'
export { retrySend, sendFile } from './sending/person.ts'
export { fromStored, sendAgain, sendPicked, sendTo, type Addressee } from './sending/send.ts'
export { eraseSent } from './sending/marks.ts'

// What a bubble shows: `fileState` says it, `fileMoved` tells that it changed, `fetchFile` gets a file
export { fileState } from './state.ts'
export { fileMoved } from './records.ts'
export { cancelFetch, fetchFile, forgetFile } from './receiving/download.ts'
export { isTrusted } from './receiving/trust.ts'
export { fileLocalLost } from './receiving/lost.ts'

// For groups, whose messages carry the same link, and for channels
export { checkLink, comesByItself, fetchByItself, hasFile, onFileFrame } from './receiving/intake.ts'
export { fileOf, nameFrom } from './receiving/described.ts'
export { messageOf, recordOf } from './records.ts'
export { plugFiles } from './ports.ts'

/** Turns for a few at once, for whoever else fetches. */
export { filesMove } from './moving.ts'
export { Places } from './relays.ts'
export { ptxFetch } from './spread/fetch.ts'
export { itemAt } from './spread/job.ts'
export { joinFiles } from './joints.ts'
export { plugFilesThread } from './thread.ts'
