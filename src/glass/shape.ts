/** The rim of a control in numbers: how deep the band is in which the light bends, and how far it bends there. */
import { config } from './config.ts'

export type Tokens = Pick<typeof config, 'hk' | 'hmin' | 'hmax' | 'ak'>

export interface Rim {
  w: number
  h: number
  /** Radius of the corners. */
  r: number
  /** Depth of the band. */
  H: number
  /** The furthest shift, at the very edge. None: the light goes straight. */
  A: number
}

/** `radius`: as the browser computed it, such as "999px" or "50%". */
export function radiusOf(radius: string, w: number, h: number): number {
  const value = Number.parseFloat(radius) || 0
  const px = /^[\d.]+%/.test(radius) ? (value / 100) * Math.min(w, h) : value
  return Math.round(Math.min(px, w / 2, h / 2))
}

export function rimOf(w: number, h: number, r: number, { hk, hmin, hmax, ak }: Tokens): Rim {
  const half = Math.floor(Math.min(w, h) / 2)
  const depth = Math.max(hmin, Math.min(hmax, Math.round(hk * Math.min(w, h))))
  const H = Math.max(1, Math.min(depth, half))
  return { w, h, r, H, A: Math.max(0, Math.min(Math.round(ak * H), half)) }
}

export const keyOf = ({ w, h, r, H, A }: Rim): string => `${w}x${h}r${r}h${H}a${A}`

export function bucketOf(rim: Rim): Rim {
  const up = (px: number): number => Math.ceil(px / config.bucket) * config.bucket
  return { ...rim, w: up(rim.w), h: up(rim.h) }
}
