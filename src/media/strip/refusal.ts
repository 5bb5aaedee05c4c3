/** The one way in which a walk ends early: what cannot be proven safe is refused, with a short reason for the console. */
export class Refusal extends Error {
  constructor(readonly vs: string) {
    super(`vstrip: ${vs}`)
  }
}

export function _vsFail(reason: string): never {
  throw new Refusal(reason)
}
