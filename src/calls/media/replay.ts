/** Frames come in any order within a window, and each one once. */
export class ReplayWindow {
  readonly size: number
  max = -1
  private readonly seen = new Set<number>()

  constructor(size = 1024) {
    this.size = size
  }

  accept(seq: number): boolean {
    if (!Number.isSafeInteger(seq) || seq < 0 || (this.max >= 0 && seq <= this.max - this.size) || this.seen.has(seq)) return false
    if (seq > this.max) {
      this.max = seq
      for (const old of this.seen) if (old <= seq - this.size) this.seen.delete(old)
    }
    this.seen.add(seq)
    return true
  }
}
