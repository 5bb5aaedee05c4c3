/**
 * Why something does not hold. `Stale`, `Future`, `Week` and `Old` only say that an answer and what is known stand at different
 * times: nobody lied. `Pin` contradicts what was proven; every other word is a bad answer.
 */
export class Refusal extends Error {
  override name = 'Refusal'
  readonly area: string
  readonly reason: string
  readonly detail: number | undefined

  constructor(area: string, reason: string, detail?: number) {
    super(`${area}:${reason}${detail === undefined ? '' : `:${detail}`}`)
    this.area = area
    this.reason = reason
    this.detail = detail
  }

  get isClock(): boolean {
    return ['Stale', 'Future', 'Week', 'Old'].includes(this.reason)
  }
}

export function demand(holds: boolean, area: string, reason: string): asserts holds {
  if (!holds) throw new Refusal(area, reason)
}
