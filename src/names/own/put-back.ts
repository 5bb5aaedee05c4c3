import type { OwnRecord } from './record.ts'

/** What the record says of own names may be old, and others may be missing: the registry's index of owners tells. */
export function doubt(own: OwnRecord): void {
  own.restore = { pass: 'scan', at: 0, found: 0 }
  for (const name of own.names) if (name.held) name.unsure = true
}
