/** What everybody said to whom, held against what each of them sees. */

export interface Sent {
  by: string
  /** Everybody else who has to get it. */
  to: readonly string[]
  /** No two are alike: a text as it was typed, or the digest of a file. */
  what: string
  at: number
  /** Whose device was lost with it. */
  lost?: string[]
}

export interface Shown {
  what: string
  mine: boolean
}

/** Empty when all that was sent to the reader stands there, once and in each sender's order, and nothing else does. */
export function wrongs(reader: string, sent: readonly Sent[], shown: readonly Shown[]): string[] {
  const mayLack = sent.filter(({ lost }) => lost?.includes(reader)).map(({ what }) => what)
  const due = sent.filter(({ by, to, what }) => (by === reader || to.includes(reader)) && !mayLack.includes(what))
  const found = shown.filter(({ what }) => !mayLack.includes(what)).flatMap(({ what, mine }) => {
    const one = due.find((sending) => sending.what === what)
    if (!one) return [`sees ${what}, which nobody sent them`]
    return mine === (one.by === reader) ? [] : [`sees ${what} on the wrong side`]
  })
  for (const by of new Set(due.map((one) => one.by))) {
    const wanted = due.filter((one) => one.by === by).map(({ what }) => what)
    const seen = shown.map(({ what }) => what).filter((what) => wanted.includes(what))
    const lacks = wanted.filter((what) => !seen.includes(what))
    const twice = wanted.filter((what) => seen.indexOf(what) !== seen.lastIndexOf(what))
    if (lacks.length) found.push(`lacks of ${by}: ${lacks.join(', ')}`)
    if (twice.length) found.push(`sees more than once of ${by}: ${twice.join(', ')}`)
    if (!lacks.length && !twice.length && seen.join() !== wanted.join()) found.push(`sees in the wrong order of ${by}: ${seen.join(', ')}`)
  }
  return found
}
