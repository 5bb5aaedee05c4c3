/** The light of a control that has just appeared bends little by little, on a filter of its own. */
import type { RimFilter } from './filters.view.ts'
import { config, tally } from './config.ts'
import { define } from './filters.view.ts'

let count = 0

/** Shows each filter by `show` and ends in `done`. The result ends it early. */
export function rampIn({ rim, map }: RimFilter, show: (id: string) => void, done: () => void): () => void {
  tally.ramps++
  const full = 2 * rim.A
  const copy = define(`lgr-in${++count}`, rim, map.url!, 0)
  const shift = copy.querySelector('feDisplacementMap')!
  let frame = 0
  let began: number | undefined
  const end = (): void => {
    cancelAnimationFrame(frame)
    copy.remove()
  }
  const step = (time: number): void => {
    const k = Math.min(1, (time - (began ??= time)) / config.inMs)
    shift.setAttribute('scale', (full * (1 - (1 - k) ** 3)).toFixed(2))
    if (k < 1) {
      frame = requestAnimationFrame(step)
      return
    }
    done()
    end()
  }
  show(copy.id)
  frame = requestAnimationFrame(step)
  return end
}
