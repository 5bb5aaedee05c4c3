/** A photo as it is picked, made ready to leave. */
import { prepareFile } from '../../src/files/prepare.ts'
import { plugMedia } from '../../src/media/index.ts'
import { realMedia } from '../../src/media/index.view.ts'

const RUNS = 5

export interface PhotoFigures {
  megapixels: number
  prepared: number
  /** To open it and write it anew in the same size, by the browser alone. */
  redrawn: number
}

const median = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1]!
async function taken(work: () => Promise<unknown>): Promise<number> {
  const all: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const from = performance.now()
    await work()
    all.push(performance.now() - from)
  }
  return median(all)
}

export async function figures(): Promise<PhotoFigures> {
  plugMedia(realMedia)
  const [width, height] = [4000, 3000]
  const canvas = new OffscreenCanvas(width, height)
  const pen = canvas.getContext('2d')!
  for (let x = 0; x < width; x += 20) {
    for (let y = 0; y < height; y += 20) {
      pen.fillStyle = `hsl(${(x * y) % 360} 60% ${40 + ((x + y) % 30)}%)`
      pen.fillRect(x, y, 20, 20)
    }
  }
  const photo = new File([await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 })], 'IMG_1.jpg', { type: 'image/jpeg' })
  const ready = await prepareFile(photo)
  if (ready === 'unreadable' || 'msg' in ready) throw new Error('the photo was refused')
  return {
    megapixels: (width * height) / 1e6,
    prepared: await taken(() => prepareFile(photo)),
    redrawn: await taken(async () => {
      pen.drawImage(await createImageBitmap(photo), 0, 0)
      await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 })
    }),
  }
}
