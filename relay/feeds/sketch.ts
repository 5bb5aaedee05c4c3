/**
 * Counts subscribers without knowing them: each token leaves a trace in one of 4,096 numbers and is forgotten. The same
 * token leaves the same trace, so it counts once, however often it comes.
 */
const BITS = 12
const REGISTERS = 2 ** BITS
const BIAS = 0.7213 / (1 + 1.079 / REGISTERS)

export class Sketch {
  private registers = new Uint8Array(REGISTERS)
  /** Of the half of the counting window that is over: who comes no more leaves the count with it. */
  private before: Uint8Array | undefined

  add(token: Uint8Array): void {
    const view = new DataView(token.buffer, token.byteOffset, token.length)
    const register = view.getUint16(0) >>> (16 - BITS)
    const rank = Math.clz32(view.getUint32(2)) + 1
    this.registers[register] = Math.max(this.registers[register]!, rank)
  }

  turn(): void {
    this.before = this.registers
    this.registers = new Uint8Array(REGISTERS)
  }

  get count(): number {
    let sum = 0
    let empty = 0
    for (let i = 0; i < REGISTERS; i++) {
      const rank = Math.max(this.registers[i]!, this.before?.[i] ?? 0)
      sum += 2 ** -rank
      if (!rank) empty++
    }
    const estimate = (BIAS * REGISTERS * REGISTERS) / sum
    // Few traces tell more by the places they left free.
    const isSmall = estimate <= 2.5 * REGISTERS && empty > 0
    return Math.round(isSmall ? REGISTERS * Math.log(REGISTERS / empty) : estimate)
  }
}
