const MOST = { w: 280, h: 340 }
const LEAST = { w: 160, h: 120 }

/** The size of a tile on the screen: neither a stripe nor a tower. Its picture fills it. */
export function vidBox(w: number, h: number): [width: number, height: number] {
  if (!(w > 0 && h > 0)) return [260, 146]
  const scale = Math.min(MOST.w / w, MOST.h / h, 1)
  let width = Math.max(1, Math.round(w * scale))
  let height = Math.max(1, Math.round(h * scale))
  if (width < LEAST.w) {
    height = Math.min(MOST.h, Math.round((height * LEAST.w) / width))
    width = LEAST.w
  }
  if (height < LEAST.h) {
    width = Math.min(MOST.w, Math.round((width * LEAST.h) / height))
    height = LEAST.h
  }
  return [width, height]
}
