import { imgKind } from '../media/index.ts'

const NAMES = /\.(jpe?g|jfif|png|webp|gif|bmp|hei[cf]|avif|tiff?|ico)$/i

/** Phones hand over photos that have neither a type nor a name: then the bytes say it. A drawing in markup is no photo. */
export async function isPhoto(file: File): Promise<boolean> {
  const type = file.type.toLowerCase()
  if (type.startsWith('image/')) return !type.startsWith('image/svg')
  if (NAMES.test(file.name)) return true
  if ((type && type !== 'application/octet-stream') || file.name.includes('.')) return false
  try {
    return imgKind(new Uint8Array(await file.slice(0, 16).arrayBuffer())) !== 'other'
  } catch {
    return false
  }
}
