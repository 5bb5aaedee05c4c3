/**
 * Every text that separates one use of a key from another. Two uses never share one, and none begins like another, so
 * what follows a label can never turn it into its neighbour. A changed label breaks every peer and every stored blob.
 * What a relay can see signed, hashed or worked on has its names in src/wire/statements.ts.
 */
import { enc } from '../base/bytes.ts'

const label = (text: string): Uint8Array => enc(`Zelna/v1/${text}`)

export const LABELS = {
  // From the root secret of an account.
  queueKey: label('Queue/key'),
  queueToken: label('Queue/token'),
  decoys: label('FetchDecoyKey'),

  // Over public values.
  pskSalt: label('PskSalt'),
  safetyNumber: label('SafetyNumber'),
  addressCheck: label('AddressCheck'),
  transparencyLeaf: label('Transparency/leaf'),
  transparencyNode: label('Transparency/node'),

  // Signed by the publisher.
  relayList: label('RelayList'),

  // Files: files.ts shows what comes from what.
  fileId: label('File/id'),
  fileChunks: label('File/chunks'),
  fileReader: label('File/reader'),
  fileDecoys: label('File/decoys'),
  fileDeposit: label('File/deposit'),
  fileErase: label('File/erase'),

  // Channels: feeds.ts shows what comes from what.
  feedPost: label('Feed/post'),
  feedBeacon: label('Feed/beacon'),

  // Calls: calls.ts shows what comes from what.
  callRoot: label('Call/root'),
  callEpoch: label('Call/epoch'),
  callConduit: label('Call/conduit'),
  callRanking: label('Call/ranking'),
  callScore: label('Call/score'),

  // Sessions: key-schedule.ts shows what comes from what.
  agreement: label('Session/agreement'),
  parties: label('Session/parties'),
  ratchet: label('Session/ratchet'),
  sessionId: label('Session/id'),
  depositBoxes: label('Session/deposit-boxes'),
  mailBoxes: label('Session/mail-boxes'),
  constantBox: label('Session/constant-box'),
  acknowledgement: label('Session/acknowledgement'),
  beside: label('Session/beside'),
  bell: label('Session/bell'),
  replyRoute: label('Session/reply-route'),
  classicalSeal: label('Seal/classical'),
  hybridSeal: label('Seal/hybrid'),
} as const
