import { expect, test } from 'vitest'
import { gConcat } from '../base/bytes.ts'
import { fileMailId, isFileMail, mailId, readerTag } from './boxes.ts'
import { decode, encode, WireError } from './codec.ts'
import { boxOf, dayOf, envV2Statement, mayLay, placeOf, readEnvV2, readerTagOf, writeEnvV2 } from './envelopes.ts'
import { ackCell, holdMark } from './mail.ts'
import { encodeRequest } from './requests.ts'
import { encodeResponse } from './responses.ts'
import { fill, hash } from './samples.fixture.ts'
import { fileHoldBits } from './work.ts'

const [mailbox, depositKey, ackTag, signature] = [fill(16, 1), fill(32, 2), fill(16, 3), fill(64, 4)]

test('an EnvV2 has its date, tag and mailbox where relays read them, and its envelope in one piece', () => {
  const envelope = gConcat(mailbox, fill(100, 5), fill(16, 6))
  let signed: Uint8Array | undefined
  const bytes = writeEnvV2({ depositKey, day: 20_809, ackTag, envelope }, (statement) => {
    signed = statement
    return signature
  })
  expect(bytes.length).toBe(51 + 132 + 64)
  expect([...bytes.subarray(0, 2)]).toEqual([2, 2])
  expect(bytes[33]! * 256 + bytes[34]!).toBe(20_809)
  expect(bytes.subarray(35, 51)).toEqual(ackTag)
  expect(bytes.subarray(51, 67)).toEqual(mailbox)
  expect(bytes.subarray(-80, -64)).toEqual(fill(16, 6))
  expect(signed).toEqual(envV2Statement(bytes))

  expect(readEnvV2(bytes)).toEqual({ depositKey, day: 20_809, ackTag, envelope, signature })
  expect(boxOf(readEnvV2(bytes).envelope)).toEqual(mailbox)
  const changed = bytes.slice()
  changed[33]! ^= 1
  expect(envV2Statement(changed)).not.toEqual(signed)
  for (const bad of [new Uint8Array(0), fill(147, 1), bytes.subarray(0, 140), fill(60_001, 2)]) {
    expect(() => readEnvV2(bad)).toThrow(WireError)
  }
})

test('the date is the day in UTC', () => {
  expect(dayOf(Date.UTC(2026, 11, 22, 23, 59, 59, 999)) + 1).toBe(dayOf(Date.UTC(2026, 11, 23)))
})

test('the envelope of a full file chunk makes a request of 59,904 bytes', () => {
  expect(encodeRequest({ kind: 'Mail', mail: { kind: 'Deposit', envelope: fill(59_899, 2) } }).length).toBe(59_904)
})

test('a file has its own mailboxes, for one reader key and one deposit key, and says so in every envelope', () => {
  const reader = readerTag(fill(32, 5), hash)
  const id = fileMailId(reader, depositKey, hash)
  expect(isFileMail(id)).toBe(true)
  expect(isFileMail(mailId(depositKey, hash))).toBe(false)
  const bytes = writeEnvV2({ depositKey, day: 1, ackTag, envelope: gConcat(id, reader, fill(59_752, 9)) }, () => signature)
  expect(bytes.length).toBe(59_899)
  expect(bytes.subarray(67, 83)).toEqual(reader)

  const env = readEnvV2(bytes)
  expect(readerTagOf(env.envelope)).toEqual(reader)
  expect(mayLay(env, hash)).toBe(true)
  expect(mayLay({ ...env, depositKey: fill(32, 6) }, hash)).toBe(false)
  expect(mayLay({ ...env, envelope: gConcat(id, fill(16, 6), fill(40, 9)) }, hash)).toBe(false)
  expect(() => readEnvV2(gConcat(bytes, fill(1, 9)))).toThrow(WireError)
})

test('the answer to a read by place has room for a full chunk of a file', () => {
  const answer = encodeResponse({ kind: 'Mail', mail: {
    kind: 'Read', asked: fill(16, 1), keepDays: 0xffff, surge: 4, more: true, next: placeOf(0x5149, fill(16, 2)), places: [],
    envelopes: [fill(59_899, 2)],
  } })
  expect(4 + answer.length).toBeLessThanOrEqual(60_016)
  expect([...placeOf(0x5149, fill(16, 2)).subarray(0, 3)]).toEqual([0x51, 0x49, 2])
})

test('a longer hold of a file costs more the more lies in its mailbox', () => {
  expect([0, 2 ** 20, 2 ** 20 + 1, 2 ** 21, 1000 * 59_899, 1024 * 59_899].map(fileHoldBits)).toEqual([20, 20, 21, 21, 26, 26])
})

test('an acknowledgement cell has one size, and its places lie at fixed offsets', () => {
  const opened = [{ tag: fill(16, 7), key: fill(16, 8) }, { tag: fill(16, 9), key: fill(16, 10) }]
  const cell = encode(ackCell, { mailbox, day: 0x5149, opened })
  expect(cell.length).toBe(2049)
  expect(cell.subarray(0, 33)).toEqual(gConcat(Uint8Array.of(2), mailbox, Uint8Array.of(0x51, 0x49), fill(14, 0)))
  expect(cell.subarray(33 + 32, 33 + 64)).toEqual(gConcat(fill(16, 9), fill(16, 10)))
  expect(decode(ackCell, cell)).toEqual({ mailbox, day: 0x5149, opened })
  expect(encode(ackCell, { mailbox, day: 0, opened: [] }).length).toBe(2049)
  expect(() => encode(ackCell, { mailbox, day: 0, opened: Array(64).fill(opened[0]) })).toThrow(RangeError)
  expect(() => decode(ackCell, fill(2049, 64))).toThrow(WireError)
})

test('a hold mark is 29 bytes', () => {
  const mark = encode(holdMark, { version: 1, mailbox, untilHour: 500_000, work: 2 ** 33 })
  expect(mark).toEqual(gConcat(Uint8Array.of(1), mailbox, Uint8Array.of(0, 7, 0xa1, 0x20, 0, 0, 0, 2, 0, 0, 0, 0)))
})
