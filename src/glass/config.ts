/** How much glass there is, and how it looks. Only a script changes any of it, to see what the rest does then. */
export const config = {
  refraction: true,
  /** Bending light is dear: so many controls do it at once, and what lies on top of the others comes first. */
  maxRefr: 6,
  /** From here on a control takes the place of a lesser one: menus and the viewer, not every notice. */
  preemptMin: 95,
  /** Filters that nobody wears any more: menus come back in the same sizes. */
  cap: 32,
  /** Depth of the band in which light bends, as a share of the shorter side, and its limits in px; how far it bends there, as a share of the depth. */
  hk: 0.28, hmin: 10, hmax: 22, ak: 1,
  /** Maps are drawn for whole steps of size and stretched to the exact one: neighbours share theirs. */
  bucket: 4,
  /** Two changes of size closer than this are a movement: its end is waited for. */
  settleMs: 150,
  /** A control may slide into its place without changing its size. */
  recheckMs: 400,
  /** Whatever moves on the page has come to rest by then. */
  revealMs: 320,
  /** How long the light takes to bend where a control has just appeared. */
  inMs: 260,
  /** Later than this after it appeared, a surface that changes its light by itself would only distract. */
  inWin: 600,
  /** Nobody finds a filter: all but the bent light has to stand. */
  missingRef: false,
}

/** What happened since the page began. */
export const tally = { builds: 0, refreshes: 0, evicted: 0, cancelled: 0, ramps: 0 }
