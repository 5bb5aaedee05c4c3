/** What is typed into the field of a new username, and why it cannot be one. */

const LONGEST = 63
/** A run of this length without a hyphen reads as an address. */
const ADDRESS_LIKE = 56

export interface Typed {
  label: string
  /** It was typed with capitals, which make no difference. */
  upper: boolean
}

export function typedLabel(text: string): Typed {
  const bare = text.replace(/\s/g, '').replace(/^@+/, '')
  const label = bare.toLowerCase()
  return { label, upper: label !== bare }
}

/** A key of the texts; nothing for a good label, and for none. */
export function labelTrouble(label: string): string | undefined {
  if (!label) return undefined
  if (!/^[a-z0-9-]*$/.test(label)) return 'ns.err.latin'
  if (label.length > LONGEST) return 'ns.err.long'
  if (/^-|-$/.test(label)) return 'ns.err.hyphenEdge'
  if (label.includes('--')) return 'ns.err.hyphenDouble'
  return label.length >= ADDRESS_LIKE && !label.includes('-') ? 'ns.err.addrLike' : undefined
}
