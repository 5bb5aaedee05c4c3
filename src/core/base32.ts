/** Bytes as symbols of five bits each, first bit first. The last symbol is filled up with zeros, and must be. */

export class Base32 {
  readonly #symbols: string
  readonly #values = new Map<string, number>()

  /** `alike`: symbols that are read as another one, because people confuse them. */
  constructor(symbols: string, alike: Record<string, string> = {}) {
    this.#symbols = symbols
    for (let i = 0; i < 32; i++) this.#values.set(symbols[i]!, i)
    for (const [symbol, meant] of Object.entries(alike)) this.#values.set(symbol, symbols.indexOf(meant))
  }

  encode(bytes: Uint8Array): string {
    let text = ''
    let bits = 0
    let held = 0
    for (const byte of bytes) {
      held = (held << 8) | byte
      for (bits += 8; bits >= 5; bits -= 5) text += this.#symbols[(held >> (bits - 5)) & 31]
      held &= 31
    }
    return bits ? text + this.#symbols[(held << (5 - bits)) & 31] : text
  }

  /** Nothing for a foreign symbol, and for a text that no bytes give. */
  decode(text: string): Uint8Array | undefined {
    const bytes = new Uint8Array(Math.floor((text.length * 5) / 8))
    let at = 0
    let bits = 0
    let held = 0
    for (const symbol of text) {
      const value = this.#values.get(symbol)
      if (value === undefined) return undefined
      held = ((held << 5) | value) & 0xfff
      bits += 5
      if (bits < 8) continue
      bits -= 8
      bytes[at++] = held >> bits
    }
    return bits < 5 && (held & ((1 << bits) - 1)) === 0 ? bytes : undefined
  }
}
