/** A large picture reduced to a few points on a thread of its own. It lives no longer than the viewer. */
import { withTimeout } from '../../base/time.ts'

/** The largest file that is decoded for a backdrop. */
const VAMB_MAX = 16 * 2 ** 20
const REPLY_MS = 15_000
/** A platform that ignored the wanted size gives more. */
export const POINTS_MAX = 64 * 64

/** Started from memory, as it stands here. */
const VAMB_WSRC = `onmessage = async ({ data: { id, u, x, w, h } }) => {
  try {
    const file = await (await fetch(u)).blob()
    if (!file.size || file.size > x) throw 0
    const i = await createImageBitmap(file, { resizeWidth: w, resizeHeight: h, resizeQuality: 'medium' })
    if (i.width * i.height > ${POINTS_MAX}) {
      i.close()
      throw 0
    }
    postMessage({ id, i }, [i])
  } catch {
    postMessage({ id })
  }
}`

/** False: none for this opening of the viewer. */
let VAMB_W: Worker | false | null = null
let VAMB_WU = ''
let VAMB_ID = 0
type Reply = ImageBitmap | null | 'no worker'
const VAMB_P = new Map<number, (reply: Reply) => void>()

function vambWorker(): Worker | false {
  if (VAMB_W !== null) return VAMB_W
  try {
    VAMB_WU = URL.createObjectURL(new Blob([VAMB_WSRC], { type: 'text/javascript' }))
    const worker = new Worker(VAMB_WU)
    worker.onmessage = ({ data: { id, i } }: MessageEvent<{ id: number; i?: ImageBitmap }>) => {
      const pending = VAMB_P.get(id)
      if (pending) pending(i ?? null)
      else i?.close()
    }
    worker.onerror = () => {
      vambWorkerEnd()
      VAMB_W = false
    }
    return (VAMB_W = worker)
  } catch {
    vambWorkerEnd()
    return (VAMB_W = false)
  }
}

export const workerState = (): string => (VAMB_W ? 'up' : String(VAMB_W))

export function vambWorkerEnd(): void {
  if (VAMB_W) VAMB_W.terminate()
  VAMB_W = null
  if (VAMB_WU) URL.revokeObjectURL(VAMB_WU)
  VAMB_WU = ''
  for (const answer of [...VAMB_P.values()]) answer('no worker')
}

/** Null: no backdrop. "no worker": reduce it here. */
export async function vambViaWorker(url: string, w: number, h: number): Promise<Reply> {
  const worker = vambWorker()
  if (!worker) return 'no worker'
  const id = ++VAMB_ID
  const reply = new Promise<Reply>((resolve) => VAMB_P.set(id, resolve))
  try {
    worker.postMessage({ id, u: url, x: VAMB_MAX, w, h })
    return await withTimeout(reply, REPLY_MS, 'backdrop')
  } catch {
    return null
  } finally {
    VAMB_P.delete(id)
  }
}

export async function decodeHere(url: string, w: number, h: number): Promise<ImageBitmap | null> {
  const file = await (await fetch(url)).blob()
  if (!file.size || file.size > VAMB_MAX) return null
  return createImageBitmap(file, { resizeWidth: w, resizeHeight: h, resizeQuality: 'medium' })
}
