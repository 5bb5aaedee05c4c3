/**
 * What this page may do now, and one clock for what is tried again. Nine things keep it from working. Each is noted by whoever
 * knows of it; only here are they put together, so that no new kind of work forgets one.
 */
import { messageOf } from '../base/errors.ts'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { isDue, now, span } from '../base/time.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { amSecondary } from './role.ts'

const OBSTACLES = {
  /** Another tab writes. What this one changed would be undone by the next save of that one. */
  reading: amSecondary,
  /** The account lives on another device. */
  moved: () => state.migrated,
  /** The disk does not take what was done last. */
  stuck: () => run.saveWedged,
  locking: () => run.locking,
  wiped: () => run._wiped,
  /** Another tab takes over as soon as nothing is in flight here. */
  handingOver: () => run._yieldPending,
  /** Another account takes the place of this one. */
  importing: () => run._adopting,
  /** The application is handed to its installer. */
  installing: () => run.nupInstalling,
  /** The last record of this run is written. */
  leaving: () => run._fetchFrozen,
} satisfies Record<string, () => boolean>
export type Obstacle = keyof typeof OBSTACLES

/** What stops each kind of work, beside a lock and a wipe, which end all. */
const STOPPED_BY = {
  /** A ratchet advances: this device owns the account, is the one that writes, and its writes land. */
  seal: ['reading', 'moved', 'stuck'],
  /** Something new begins, whose end would still have to be saved here. */
  begin: ['handingOver', 'importing', 'installing'],
  /** A fetch deletes on the relay what it returns: nothing is fetched that could not be saved here. */
  fetch: ['reading', 'moved', 'stuck', 'handingOver', 'importing', 'leaving'],
  /** What was written for many readers goes out. */
  publish: ['reading', 'moved', 'stuck', 'handingOver', 'importing', 'installing'],
  /** Pieces of a file go out, and the record notes which: two tabs would send it twice. */
  upload: ['reading', 'moved', 'stuck', 'handingOver', 'importing', 'installing'],
  /** Pieces of a file come. They stay on the relays until the record names the whole, so a full disk is said, not feared. */
  download: ['reading', 'moved', 'handingOver', 'importing'],
  /** The client itself is looked after, in any tab and wherever the account lives. */
  client: [],
  /** What anybody may read is read, and stays on the relay. */
  read: ['reading', 'moved'],
  /** The own keys at the relays are looked after. */
  keys: ['reading', 'moved', 'importing'],
  /** Others learn that the account is there. */
  presence: ['reading', 'moved', 'importing'],
  /** What waits to be sent is this page's to send. */
  outbox: ['reading', 'moved', 'handingOver', 'importing'],
  /** Messages go to the archive, out of the record. */
  archive: ['reading', 'moved', 'handingOver', 'importing'],
  /** Files that nothing names any more are deleted. */
  collect: ['reading', 'stuck', 'importing'],
  /** A press changes what this device holds… */
  change: ['reading'],
  /** …or what the whole account is for others. */
  represent: ['reading', 'moved'],
  /** Something is sealed whose place, once spent, must be saved. */
  post: ['reading', 'installing', 'moved', 'stuck'],
} satisfies Record<string, Obstacle[]>
export type Work = keyof typeof STOPPED_BY
export const WORK = Object.keys(STOPPED_BY) as Work[]

export const standsInTheWay = (obstacle: Obstacle): boolean => OBSTACLES[obstacle]()

const stops = (work: Work): Obstacle | undefined => (['locking', 'wiped', ...STOPPED_BY[work]] as Obstacle[]).find(standsInTheWay)

/** Asked before it begins, and again after every wait that may have been long. */
export const may = (work: Work): boolean => !stops(work)

const WORDS: Partial<Record<Obstacle, string>> = {
  reading: 'tab.readonly', moved: 'migrate.frozenToast', installing: 'upd.preparing', stuck: 'status.quotaStop',
}
type Press = 'change' | 'represent' | 'post'

/** Why a press can't do it now: the key of its words. */
export function refusal(work: Press = 'change'): string | undefined {
  const obstacle = stops(work)
  return obstacle && WORDS[obstacle]
}

/** For a press: false after the person was told why not. */
export function mayChange(work: Press = 'change'): boolean {
  const why = refusal(work)
  if (why) toast(t(why))
  return may(work)
}

// ── Behind the person's back ─────────────────────────────────────────────────────────────────────────────────────

/** The first wait after a refusal, and the longest; each is twice the one before. They vary a little by chance, unless they are exact. */
export type Tempo = readonly [firstMs: number, mostMs: number, isExact?: true]

const FAILED: Tempo = [3000, 300_000]

export interface Job {
  name: string
  needs: Work
  /** Names what waits, the most urgent first. Asked anew after each start, so it may count what is under way. */
  due(): Iterable<string>
  /**
   * One attempt. It ends soon after `goesOn` says no, and the same item is due again once it may. What got nowhere says `later`: an item
   * that is still due begins again at once, and would never let go of the page.
   */
  run(item: string, goesOn: () => boolean): Promise<void>
}

interface Rest {
  at: number
  wait: number
  tries: Map<Tempo, number>
}

export class Clock {
  readonly #job: Job
  readonly #running = new Set<string>()
  readonly #rests = new Map<string, Rest>()

  constructor(job: Job) {
    this.#job = job
  }

  /** Starts whatever is due. Cheap to repeat. */
  look(): void {
    if (!clocks.has(this) || !may(this.#job.needs)) return
    for (const item of this.#job.due()) if (!this.#running.has(item) && this.isRested(item)) void this.#run(item)
  }

  /** This attempt was refused: the next one waits. Gives for how long. */
  later(item: string, tempo: Tempo): number {
    const tries = this.#rests.get(item)?.tries ?? new Map<Tempo, number>()
    const before = tries.get(tempo) ?? 0
    tries.set(tempo, before + 1)
    const wait = span(Math.min(tempo[1], tempo[0] * 2 ** before) * (tempo[2] ? 1 : 0.75 + Math.random() / 2))
    this.#rests.set(item, { at: now() + wait, wait, tries })
    // The next beat would come up to two seconds late.
    if (tempo[2]) setTimeout(() => this.look(), wait)
    return wait
  }

  /** Nothing was refused, or something went well: it is due at once, and a later refusal is the first one. */
  soon(item: string): void {
    this.#rests.delete(item)
  }

  isRested(item: string): boolean {
    const rest = this.#rests.get(item)
    return !rest || isDue(rest.at, rest.wait)
  }

  /** Refusals in a row. */
  refusals(item: string): number {
    return [...this.#rests.get(item)?.tries.values() ?? []].reduce((sum, count) => sum + count, 0)
  }

  /** Nothing of it begins any more: whoever owned the work is gone. */
  end(): void {
    clocks.delete(this)
  }

  /** For the diagnosis. */
  get state() {
    const next = [...this.#rests.values()].map(({ at }) => at).filter((at) => at > now())
    return { name: this.#job.name, running: this.#running.size, waiting: next.length, next: next.length ? Math.min(...next) : null }
  }

  async #run(item: string): Promise<void> {
    this.#running.add(item)
    try {
      await this.#job.run(item, () => may(this.#job.needs))
    } catch (error) {
      console.warn(`Zelna: ${this.#job.name}:`, messageOf(error))
      this.later(item, FAILED)
    } finally {
      this.#running.delete(item)
      this.look()
    }
  }
}

const clocks = new Set<Clock>()

/** Work that goes on by itself until it is done, over outages, other tabs and restarts. */
export function job(work: Job): Clock {
  const clock = new Clock(work)
  clocks.add(clock)
  return clock
}

/** Every two seconds, and as soon as a relay or the writer's role is there again. */
export function lookAtJobs(): void {
  for (const clock of clocks) clock.look()
}
export const jobStates = () => [...clocks].map(({ state }) => state)
