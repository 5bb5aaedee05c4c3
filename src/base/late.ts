/**
 * Rooms that no first screen needs. Their code comes once the page is idle, or with the first press that leads there; one
 * that finds no network says so, and the next one tries again.
 */
import { messageOf } from './errors.ts'
import { toast } from './screens.ts'
import { t } from './text.ts'
import { withTimeout } from './time.ts'
import { sriImport } from './verified.ts'

export interface LateRoom<Room> {
  /** Once it is there. */
  readonly room: Room | undefined
  load(): Promise<Room>
  /** For a press. A room that is there is entered within it, as pickers and sound ask for. `trouble`: words of its own. */
  enter<Result>(step: (room: Room) => Result | Promise<Result>, trouble?: string): Promise<Result | undefined>
}

const rooms: (() => Promise<unknown>)[] = []

/**
 * `lateRoom(() => import('./sheet.view.ts'))`: the build adds the list of files that this brings in. A room with controls of
 * its own exports `wire`, which is called once.
 */
export function lateRoom<Room extends object>(from: () => Promise<Room>, files?: readonly string[]): LateRoom<Room> {
  const late = rareRoom(from, files)
  rooms.push(late.load)
  return late
}

/** The same for what many never need: it waits for its press, or for whoever finds it of use. */
export function rareRoom<Room extends object>(from: () => Promise<Room>, files?: readonly string[]): LateRoom<Room> {
  let room: Room | undefined
  let loading: Promise<Room> | undefined
  const load = (): Promise<Room> => (loading ??= sriImport(from, files).then((loaded) => {
    if ('wire' in loaded) (loaded.wire as () => void)()
    return (room = loaded)
  }).catch((error: unknown) => {
    loading = undefined
    console.warn('Zelna: a part of the page did not load:', messageOf(error))
    throw error
  }))
  return {
    get room() {
      return room
    },
    load,
    async enter(step, trouble = 'common.notLoaded') {
      if (!room) {
        try {
          await withTimeout(load(), PRESS_MS)
        } catch {
          toast(t(trouble))
          return undefined
        }
      }
      return step(room!)
    },
  }
}

const REST_MS = 100
/** A line that hangs is no answer. What comes later is there for the next press. */
const PRESS_MS = 20_000

/** One after the other, so that no press waits behind all of them. */
export async function warmRooms(): Promise<void> {
  for (const load of rooms) {
    await new Promise<unknown>((done) => { setTimeout(done, REST_MS) })
    await load().catch(() => {})
  }
}
