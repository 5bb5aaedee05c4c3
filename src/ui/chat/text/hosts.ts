/**
 * Hosts of this device and of a home or office network. A link there could make a reader's own machines do something, so
 * it stays text.
 */

const LOCAL_NAME = /(?:^|\.)(?:localhost|local|internal|lan|localdomain|home\.arpa|home|corp)$/

/** `host` as a URL parser gives it: lower case, IPv6 in brackets. */
export function webHostLocal(host: string): boolean {
  if (host.startsWith('[')) return v6Local(host)
  const name = host.replace(/\.+$/, '')
  const labels = name.split('.')
  if (/^(?:\d+|0x[0-9a-f]*)$/.test(labels.at(-1)!)) {
    // A browser reads any such host as an IPv4 address, also in forms that nobody would recognise as one.
    const octets = labels.map((label) => (/^(?:0|[1-9]\d{0,2})$/.test(label) ? Number(label) : 256))
    return octets.length !== 4 || octets.some((octet) => octet > 255) || v4Local(octets[0]!, octets[1]!)
  }
  return labels.length === 1 || LOCAL_NAME.test(name)
}

function v4Local(a: number, b: number): boolean {
  return a === 0 || a === 10 || a === 127 || (a === 169 && b === 254) || (a === 172 && b >= 16 && b <= 31)
    || (a === 192 && b === 168) || (a === 100 && b >= 64 && b <= 127)
}

function v6Local(host: string): boolean {
  const groups = host.endsWith(']') ? webV6Groups(host.slice(1, -1)) : null
  if (!groups) return true
  const head = groups.slice(0, 6).join(' ')
  const embedsV4 = head === '0 0 0 0 0 0' || head === `0 0 0 0 0 ${0xffff}` || head === `${0x64} ${0xff9b} 0 0 0 0`
  if (embedsV4) return v4Local(groups[6]! >> 8, groups[6]! & 255)
  const first = groups[0]!
  return (first & 0xfe00) === 0xfc00 || (first & 0xffc0) === 0xfe80 || (first & 0xffc0) === 0xfec0
}

/** The eight 16-bit groups of an IPv6 address; null for anything else. */
export function webV6Groups(text: string): number[] | null {
  const v4 = /^(.*:)(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/.exec(text)
  if (v4) {
    const [a, b, c, d] = v4.slice(2).map(Number) as [number, number, number, number]
    if (Math.max(a, b, c, d) > 255) return null
    text = `${v4[1]}${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`
  }
  const halves = text.split('::').map((half) => (half ? half.split(':') : []))
  const [left = [], right = []] = halves
  const given = left.length + right.length
  if (halves.length > 2 || (halves.length === 2 ? given > 7 : given !== 8)) return null
  if (![...left, ...right].every((group) => /^[0-9a-f]{1,4}$/i.test(group))) return null
  return [...left, ...Array<string>(8 - given).fill('0'), ...right].map((group) => parseInt(group, 16))
}
