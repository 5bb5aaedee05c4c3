import { describe, expect, it } from 'vitest'
import { pickCopy, type WebCopy } from './copies.ts'
import type { FileAnswer, Gone, StoredCopy } from './file.ts'

const record = (name: string) => JSON.stringify({ enc: 1, blob: name })
const web = (name: string | null, ver: number | null = null, lineage: string | null = null): WebCopy =>
  ({ raw: name && record(name), ver, lineage })
const file = (name: string, ver: number, lineage = 'L'): FileAnswer<StoredCopy> => ({ ok: true, r: { data: record(name), ver, lineage } })
const gone: FileAnswer<Gone> = { ok: true, r: { next: 'N' } }
const empty = { ok: true, r: null } as const
const silent = { ok: false, code: 'io' } as const

describe('which copy of the record a start loads', () => {
  it.each<[string, WebCopy, FileAnswer<StoredCopy | Gone | null>, string | null | 'io']>([
    ['after a crash the durable one', web('old', 5, 'L'), file('new', 60), 'new'],
    ['after a crash that took all of the other', web(null), file('new', 60), 'new'],
    ['after a closed tab whose last write was still on its way', web('newest', 61, 'L'), file('new', 60), 'newest'],
    ['another life of the account never wins by its version', web('wiped', 500, 'K'), file('new', 3), 'new'],
    ['one from before durable copies never wins by its version', web('old', 500), file('new', 3), 'new'],
    ['from before durable copies', web('old', 500), empty, 'old'],
    ['from before durable copies, with a silent store', web('old', 500), silent, 'old'],
    ['a silent store is no empty one', web('old', 5, 'L'), silent, 'io'],
    ['nor is it a first run', web(null), silent, 'io'],
    ['a first run', web(null), empty, null],
    ['a wipe that a killed browser undid', web('wiped', 5, 'L'), gone, null],
    ['the same with a record that had no lineage yet', web('wiped', 5), gone, null],
    ['the account made after a wipe, closed before the disk answered', web('fresh', 1, 'N'), gone, 'fresh'],
    ['the only sound one', web('sound', 4, 'L'), { ok: true, r: { data: 'damaged', ver: 60, lineage: 'L' } }, 'sound'],
  ])('%s', (_name, webCopy, fileCopy, wanted) => {
    const pick = pickCopy(webCopy, fileCopy)
    expect(pick.err ?? pick.raw).toBe(wanted === null || wanted === 'io' ? wanted : record(wanted))
  })
})
