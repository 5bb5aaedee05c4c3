/** The relay's store in memory, under the name of its folder: a relay that is started again finds what it had. */
type Range = { gte?: Uint8Array; lt?: Uint8Array }

const folders = new Map<string, Map<string, Uint8Array>>()
/** Nobody comes back to them. */
export function forgetBelow(folder: string): void {
  for (const name of folders.keys()) if (name.startsWith(`${folder}/`)) folders.delete(name)
}
/** All stores below a folder. */
const below = (folder: string): Map<string, Uint8Array>[] => [...folders].flatMap(([name, rows]) => (name.startsWith(`${folder}/`) ? [rows] : []))
export const eraseBelow = (folder: string): void => below(folder).forEach((rows) => rows.clear())
export const bytesBelow = (folder: string): number =>
  below(folder).reduce((sum, rows) => [...rows].reduce((all, [name, value]) => all + name.length + value.length, sum), 0)
/** What lies there now, to be put back later. */
export function copyBelow(folder: string): () => void {
  const copies = below(folder).map((rows) => [rows, new Map(rows)] as const)
  return () => {
    eraseBelow(folder)
    for (const [rows, copy] of copies) for (const [name, value] of copy) rows.set(name, value)
  }
}
/** Text that sorts like the bytes. */
const nameOf = (key: Uint8Array): string => Buffer.from(key).toString('latin1')

export class ClassicLevel {
  readonly #rows: Map<string, Uint8Array>

  constructor(readonly location: string) {
    this.#rows = folders.get(location) ?? new Map()
    folders.set(location, this.#rows)
  }
  async open(): Promise<void> {}
  async close(): Promise<void> {}
  /** Nothing lies in files that could be made smaller. */
  async approximateSize(): Promise<number> {
    return 0
  }

  getSync(key: Uint8Array): Uint8Array | undefined {
    return this.#rows.get(nameOf(key))?.slice()
  }

  batch() {
    const changes: (() => void)[] = []
    return {
      put: (key: Uint8Array, value: Uint8Array) => changes.push(() => this.#rows.set(nameOf(key), value.slice())),
      del: (key: Uint8Array) => changes.push(() => this.#rows.delete(nameOf(key))),
      write: async (): Promise<void> => changes.forEach((change) => change()),
    }
  }

  #within({ gte, lt }: Range): string[] {
    const from = gte ? nameOf(gte) : ''
    const to = lt && nameOf(lt)
    return [...this.#rows.keys()].filter((name) => name >= from && (to === undefined || name < to)).sort()
  }

  async clear(range: Range): Promise<void> {
    for (const name of this.#within(range)) this.#rows.delete(name)
  }

  iterator(range: Range) {
    const names = this.#within(range)
    return {
      nextv: async (size: number): Promise<[Uint8Array, Uint8Array][]> => names.splice(0, size).flatMap((name) => {
        const value = this.#rows.get(name)
        return value ? [[Uint8Array.from(Buffer.from(name, 'latin1')), value.slice()] as [Uint8Array, Uint8Array]] : []
      }),
      close: async (): Promise<void> => {},
    }
  }
}
