/** Where an enlarged picture stands. Its middle is the middle of the stage, moved by so many pixels of the screen. */
export interface Place {
  zoom: number
  tx: number
  ty: number
}

export const ZOOM_STEP = 0.25
const ZOOM_MAX = 6

export const _lbClampZoom = (z: number): number => Math.min(ZOOM_MAX, Math.max(1, Math.round(z * 100) / 100))

/** Enlarged about a point, seen from the middle of the stage: what lies there stays there. */
export function zoomAbout({ zoom, tx, ty }: Place, z: number, x: number, y: number): Place {
  const next = _lbClampZoom(z)
  const grown = next / zoom
  return next === 1 ? { zoom: 1, tx: 0, ty: 0 } : { zoom: next, tx: x - (x - tx) * grown, ty: y - (y - ty) * grown }
}

/** Until an edge of the picture meets where it stood, and no further. `width` and `height` are those at zoom 1. */
export function withinEdges({ zoom, tx, ty }: Place, width: number, height: number): Place {
  const within = (offset: number, size: number): number => {
    const most = Math.max(0, (size * (zoom - 1)) / 2)
    return Math.min(most, Math.max(-most, offset))
  }
  return { zoom, tx: within(tx, width), ty: within(ty, height) }
}
