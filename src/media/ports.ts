/** What pictures and videos need of the page. `src/app` plugs it in; without it a video is described by its container alone. */
import type { Surface } from './surface.ts'

export interface MediaPorts {
  /** For engines without surfaces of their own off the page. */
  surface: (width: number, height: number) => Surface
}

export const ports: MediaPorts = {
  surface() { throw new Error('no drawing surface') },
}
export function plugMedia(real: Partial<MediaPorts>): void {
  Object.assign(ports, real)
}
