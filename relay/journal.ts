/**
 * The log of a relay: how often what kind of thing happened, and which links stand. No ids, keys, addresses or texts of errors, which may carry
 * any of them.
 */
export class Journal {
  private readonly counts = new Map<string, number>()

  constructor(private readonly write: (line: string) => void) {}

  count(kind: string): void {
    this.counts.set(kind, (this.counts.get(kind) ?? 0) + 1)
  }

  /** One thing that its operator should hear of at once, and about nobody else. */
  tell(line: string): void {
    this.write(line)
  }

  /** The fault of another relay, and none of this one. */
  untrue(): void {
    this.count('a linked relay passed on what proves nothing')
  }

  /** Something that should not have happened here. */
  trouble(error: unknown): void {
    const { name, code, message = '', cause } = error as Partial<Error> & { code?: string }
    const text = `${message} ${(cause as Error | undefined)?.message ?? ''}`
    if (/no space left|ENOSPC|quota/i.test(text)) this.count('disk full')
    else if (code?.startsWith('LEVEL_')) this.count('disk failed')
    else this.count(`trouble ${code ?? name ?? typeof error}`)
  }

  /** One line for everything since the last one; none when nothing happened. */
  report(): void {
    if (!this.counts.size) return
    this.write([...this.counts].sort().map(([kind, count]) => `${count} × ${kind}`).join(', '))
    this.counts.clear()
  }
}

export const NO_FILES = 'no room for files'
