/** What pictures and videos need of the page. `src/app` plugs it in; without it a video is described by its container alone. */
import type { MediaInfo } from './strip/plan.ts'
import { noProbe, withContainer, type ProbeResult } from './video/probe.ts'
import type { Surface } from './surface.ts'

/** What a person is asked before a file that could harm them is saved. */
export interface RiskQuestion {
  name: string
  type: string
  from: string
  risk: string
  /** The name pretends to be something else. */
  isDisguised: boolean
}

export interface MediaPorts {
  /** For engines without surfaces of their own off the page. */
  surface: (width: number, height: number) => Surface
  /** Looks into a video that this device can play. */
  probe: (video: Blob, info: MediaInfo, ms: number) => Promise<ProbeResult>
  /** Absent until the page stands: then files are saved unasked, as nobody could answer. */
  askRisk?: (question: RiskQuestion) => Promise<boolean>
}

export const ports: MediaPorts = {
  surface() { throw new Error('no drawing surface') },
  probe: async (_video, info) => withContainer(noProbe(), info),
}
export function plugMedia(real: Partial<MediaPorts>): void {
  Object.assign(ports, real)
}
