/** Where the relays of a town keep what they know: it takes its time, may refuse, and a power cut takes what nobody made it keep. */
import type { Chance, Clock } from '../clock.ts'
import { bytesBelow, ClassicLevel, copyBelow, eraseBelow, forgetBelow } from '../level.ts'

const disks = new Map<string, Disk>()

interface Write {
  apply(): void
  undo: () => void
  isSure: boolean
}

export class Disk {
  /** In ms. */
  delay: readonly [least: number, most: number] = [0, 0]
  isRefusing = false
  /** Of all that it is asked for, how much fails. */
  flaws = 0
  readonly #underWay = new Set<Write>()
  /** What lies there, and would be gone without power. */
  #loose: Write[] = []

  constructor(private readonly folder: string, private readonly clock: Clock, private readonly chance: Chance) {
    disks.set(folder, this)
  }

  get bytes(): number {
    return bytesBelow(this.folder)
  }
  empty(): void {
    eraseBelow(this.folder)
  }
  /** As it is now, to be put back later. */
  copy(): () => void {
    return copyBelow(this.folder)
  }
  /** With all that hangs on it: a process plays many towns. */
  end(): void {
    forgetBelow(this.folder)
    disks.delete(this.folder)
  }

  /** Each write is there as a whole, or not at all. */
  cut(): void {
    for (const write of this.#underWay) if (this.chance.oneIn(2)) write.apply()
    this.#underWay.clear()
    if (this.chance.oneIn(2)) for (const { undo } of this.#loose.reverse()) undo()
    this.#loose = []
  }

  get #fails(): boolean {
    return this.isRefusing || (this.flaws > 0 && this.chance.next() < this.flaws)
  }
  demand(): void {
    if (this.#fails) throw new Error('the disk refuses')
  }

  write(write: Write): Promise<void> {
    this.#underWay.add(write)
    return new Promise((resolve, reject) => {
      const end = (): void => {
        // The power went meanwhile.
        if (!this.#underWay.delete(write)) return
        if (this.#fails) return reject(new Error('the disk refuses'))
        write.apply()
        this.#loose = write.isSure ? [] : [...this.#loose, write]
        resolve()
      }
      const [least, most] = this.delay
      if (most) this.clock.after(this.chance.between(least, most), end)
      else end()
    })
  }
}

/** The relay's database, on the disk of its house. */
class Level extends ClassicLevel {
  readonly #disk: Disk
  constructor(location: string) {
    super(location)
    this.#disk = disks.get(location.split('/').slice(0, 2).join('/'))!
  }

  override async open(): Promise<void> {
    this.#disk.demand()
  }

  override iterator(range: Parameters<ClassicLevel['iterator']>[0]) {
    const { nextv, close } = super.iterator(range)
    return {
      nextv: async (size: number) => {
        this.#disk.demand()
        return nextv(size)
      },
      close,
    }
  }

  override batch() {
    const whole = super.batch()
    const keys: Uint8Array[] = []
    const named = (key: Uint8Array): Uint8Array => {
      keys.push(key.slice())
      return keys.at(-1)!
    }
    return {
      put: (key: Uint8Array, value: Uint8Array) => whole.put(named(key), value),
      del: (key: Uint8Array) => whole.del(named(key)),
      write: (how?: { sync?: boolean }): Promise<void> => {
        const before = super.batch()
        return this.#disk.write({
          apply: () => {
            for (const key of how?.sync ? [] : keys) {
              const value = this.getSync(key)
              if (value) before.put(key, value)
              else before.del(key)
            }
            void whole.write()
          },
          undo: () => void before.write(),
          isSure: how?.sync === true,
        })
      },
    }
  }
}

export const database = { ClassicLevel: Level }
