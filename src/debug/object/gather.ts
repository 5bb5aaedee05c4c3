/** What rooms show of themselves, joined under one name each. */

/**
 * A room's `debug.view.ts`. `open` is for whoever looks for a fault, in any browser that has the diagnosis on: it only reads, and
 * holds no key, no text and no name of a person. Everything else, and everything in doubt, is `driven`: whoever pastes a line into
 * a console must neither get an account out of it nor lose it by it.
 */
export interface Shelf {
  open?: object
  driven?: object
}

export function gather(shelves: Record<string, Shelf>, isDriven: boolean, complain: (problem: string) => void): Record<string, unknown> {
  const members: Record<string, unknown> = {}
  const owners = new Map<string, string>()
  for (const [file, { open = {}, driven = {} }] of Object.entries(shelves)) {
    for (const [shelf, isReached] of [[open, true], [driven, isDriven]] as const) {
      for (const [name, member] of Object.entries(Object.getOwnPropertyDescriptors(shelf))) {
        const owner = owners.get(name)
        if (owner) {
          complain(`${name} stands in ${owner} and in ${file}`)
          continue
        }
        owners.set(name, file)
        // As it is written: one that comes later is a getter.
        if (isReached) Object.defineProperty(members, name, member)
      }
    }
  }
  return members
}
