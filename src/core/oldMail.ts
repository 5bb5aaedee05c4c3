/** After an absence: how far back the home relays reach, which elder relays to ask, and when a text goes again. */

const unbuilt = (): never => {
  throw new Error('not built yet')
}

export function mail2_keep_d(_stated_d: number, _catalog_tier: number): number {
  return unbuilt()
}

export function mail2_elder_tier(_away_ms: number, _keep_d: number): number {
  return unbuilt()
}

export function mail2_pick_elders(_groups: Uint8Array, _levels: Uint8Array, _need: number): Uint32Array {
  return unbuilt()
}

export function mail2_elder_schedule(_n: number): Float64Array {
  return unbuilt()
}

export function mail2_next_resend(_first_ms: number, _last_ms: number, _tries: number): number {
  return unbuilt()
}

export function mail2_missed_resend(_due_ms: number, _online_ms: number): number {
  return unbuilt()
}
