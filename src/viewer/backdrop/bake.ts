/** A picture's own tones, soft and dark, on a grid of a few hundred points. All that the display does later is to stretch it. */

/** About as many points whatever the shape. */
const POINTS = 768

export function vambDims(w: number, h: number): [width: number, height: number] {
  const ratio = Math.max(w / h, h / w)
  const long = Math.min(48, Math.max(24, Math.round(Math.sqrt(POINTS * ratio))))
  const short = Math.max(1, Math.round(long / ratio))
  return w >= h ? [long, short] : [short, long]
}

const RED = 0.2126
const GREEN = 0.7152
const BLUE = 0.0722
const SATURATION = 1.3
/** Above this the light grows only a quarter as fast: a white picture leaves dim charcoal, no grey slab. */
const KNEE = 40

/** From 0 to 1; what is transparent does not count. */
export function meanLight(pixels: Uint8ClampedArray): number {
  let light = 0
  let weight = 0
  for (let i = 0; i < pixels.length; i += 4) {
    const alpha = pixels[i + 3]!
    light += alpha * (RED * pixels[i]! + GREEN * pixels[i + 1]! + BLUE * pixels[i + 2]!)
    weight += alpha
  }
  return weight ? light / weight / 255 : 0
}

/** A bright picture is veiled slightly more. */
export const veilOf = (light: number): number => 0.5 - 0.05 * Math.min(1, Math.max(0, (light - 0.45) / 0.35))

/** Blurred, its colours raised, and veiled: `w` times `h` points of RGBA. */
export function bake(pixels: Uint8ClampedArray, w: number, h: number, veil = veilOf(meanLight(pixels))): Uint8ClampedArray<ArrayBuffer> {
  const baked = new Uint8ClampedArray(pixels.length)
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) {
      let r = 0
      let g = 0
      let b = 0
      let alpha = 0
      for (let j = -1; j <= 1; j++) {
        for (let i = -1; i <= 1; i++) {
          const from = 4 * (Math.min(h - 1, Math.max(0, y + j)) * w + Math.min(w - 1, Math.max(0, x + i)))
          const weight = (2 - i * i) * (2 - j * j) * pixels[from + 3]!
          r += weight * pixels[from]!
          g += weight * pixels[from + 1]!
          b += weight * pixels[from + 2]!
          alpha += weight
        }
      }
      if (!alpha) continue
      const light = (RED * r + GREEN * g + BLUE * b) / alpha
      const veiled = light * veil
      const factor = veil * (veiled > KNEE ? (KNEE + (veiled - KNEE) * 0.25) / veiled : 1)
      const at = 4 * (y * w + x)
      for (const [channel, sum] of [r, g, b].entries()) baked[at + channel] = (light + (sum / alpha - light) * SATURATION) * factor
      baked[at + 3] = alpha / 16
    }
  }
  return baked
}
