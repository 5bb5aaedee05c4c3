/** Videos that the person pressed in this run: their bytes may be looked into. */
export const VID_ACTED = new Set<string>()
