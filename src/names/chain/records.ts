/** What resolvers give beside a name's state: versions of its profile, each signed by one of its lanes. */
import { checkRecord, isNewer, type Proven } from '../../registry/index.ts'
import { decodeWhole, nameRecord, type NameRecord } from '../../wire/names/index.ts'
import { T0 } from '../../registry/index.ts'

/** Profiles are dated a day apart. One older than two was kept back, or its owner is away. */
const OLD_S = 2 * 86_400

/** What is held already, so that it is not sent again. */
export function versionsOf(records: readonly Uint8Array[]): Pick<NameRecord, 'lane' | 'serial' | 'revision' | 'slot'>[] {
  return records.flatMap((bytes) => {
    try {
      const { lane, serial, revision, slot } = decodeWhole(nameRecord, bytes)
      return [{ lane, serial, revision, slot }]
    } catch {
      return []
    }
  })
}

/** What each of the name's own lanes says by now, the newest first. */
export function newestOf(records: readonly Uint8Array[], index: Uint8Array, state: Proven['state']): { bytes: Uint8Array; record: NameRecord }[] {
  if (!state) return []
  const found = records.flatMap((bytes) => {
    const record = checkRecord(bytes, index, state)
    return record ? [{ bytes, record }] : []
  }).sort((a, b) => (isNewer(a.record, b.record) ? -1 : 1))
  return found.filter(({ record: { lane } }, i) => found.findIndex(({ record }) => record.lane === lane) === i)
}

/** Whether a living name shows less than it must: its resolver may be hiding the profile. */
export function isWithheld({ head, state, records }: Proven, index: Uint8Array): boolean {
  const at = head.block.slot
  if (!state?.lanes.length || state.certificateEnd <= at) return false
  const [newest] = newestOf(records, index, state)
  return !newest || newest.record.slot + T0 < at - OLD_S
}
