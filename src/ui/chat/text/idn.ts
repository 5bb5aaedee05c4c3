/**
 * Which host a link may show in the letters of its own language. Letters of other scripts can spell a well-known name; a
 * host that could be taken for another one is shown in its ASCII form.
 */

const SCRIPTS: readonly (readonly [name: string, letters: RegExp])[] = [
  ['Latn', /\p{Script=Latin}/u],
  ['Cyrl', /\p{Script=Cyrillic}/u],
  ['Grek', /\p{Script=Greek}/u],
  ['Armn', /\p{Script=Armenian}/u],
  ['Jpan', /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u30fc]/u],
  ['Kore', /\p{Script=Hangul}/u],
  ['Arab', /\p{Script=Arabic}/u],
  ['Hebr', /\p{Script=Hebrew}/u],
  ['Thai', /\p{Script=Thai}/u],
  ['Deva', /\p{Script=Devanagari}/u],
  ['Beng', /\p{Script=Bengali}/u],
  ['Taml', /\p{Script=Tamil}/u],
  ['Geor', /\p{Script=Georgian}/u],
  ['Ethi', /\p{Script=Ethiopic}/u],
]

/** Letters that read as Latin ones. A label made of nothing else is a disguise. */
const LOOKALIKE: Readonly<Record<string, ReadonlySet<string>>> = {
  Cyrl: new Set('аысԁеԍһіюјӏорԛѕԝхуъьҽпгѵѡёїкүв'),
  Grek: new Set('αβγεηικνορτυχωϲ'),
  Armn: new Set('օսցոագզհյէլ'),
}

export function idnLabelSafe(label: string): boolean {
  if (!label || label.normalize('NFC') !== label) return false
  let script = ''
  let own = false
  for (const letter of label) {
    if (/[0-9-]/.test(letter)) continue
    const found = SCRIPTS.find(([, letters]) => letters.test(letter))?.[0]
    if (!found || (script && found !== script)) return false
    script = found
    // Latin beyond its common accents has letters that pass for others: ı, ĸ, ſ.
    if (found === 'Latn' && (letter > '\u017f' || 'ıĸſ'.includes(letter))) return false
    if (!LOOKALIKE[found]?.has(letter)) own = true
  }
  return own || !LOOKALIKE[script]
}

/** The whole host in one form or the other: half of each would be readable and still wrong. */
export function webHostShow(host: string): string {
  const labels = host.split('.').map((label) => {
    if (!label.startsWith('xn--')) return label
    const decoded = punyDecode(label.slice(4))
    return decoded !== null && idnLabelSafe(decoded) ? decoded : null
  })
  return labels.includes(null) ? host : labels.join('.')
}

const MOST = 2 ** 31 - 1
const MOST_LETTERS = 63

/** RFC 3492, of a label without its "xn--"; null for anything malformed. */
export function punyDecode(input: string): string | null {
  const basicEnd = input.lastIndexOf('-')
  const output = [...input.slice(0, Math.max(basicEnd, 0))].map((letter) => letter.codePointAt(0)!)
  if (output.some((code) => code > 127)) return null
  let n = 128
  let bias = 72
  let i = 0
  for (let at = basicEnd > 0 ? basicEnd + 1 : 0; at < input.length;) {
    const before = i
    let weight = 1
    for (let k = 36; ; k += 36) {
      const digit = at < input.length ? digitOf(input.charCodeAt(at++)) : -1
      if (digit < 0 || digit > Math.floor((MOST - i) / weight)) return null
      i += digit * weight
      const threshold = Math.min(26, Math.max(1, k - bias))
      if (digit < threshold) break
      weight *= 36 - threshold
      if (weight > MOST) return null
    }
    if (output.length >= MOST_LETTERS) return null
    const length = output.length + 1
    bias = adapt(i - before, length, before === 0)
    n += Math.floor(i / length)
    if (n > 0x10ffff || (n >= 0xd800 && n <= 0xdfff)) return null
    i %= length
    output.splice(i++, 0, n)
  }
  return String.fromCodePoint(...output)
}

function digitOf(code: number): number {
  if (code >= 0x30 && code <= 0x39) return code - 0x30 + 26
  const letter = code | 0x20
  return letter >= 0x61 && letter <= 0x7a ? letter - 0x61 : -1
}

function adapt(delta: number, points: number, first: boolean): number {
  let left = Math.floor(delta / (first ? 700 : 2))
  left += Math.floor(left / points)
  let k = 0
  for (; left > 455; k += 36) left = Math.floor(left / 35)
  return k + Math.floor((36 * left) / (left + 38))
}
