import { make } from './element.view.ts'

/** A browser may take long to begin, and reads the file only then. */
const FREE_AFTER_MS = 60_000

/** Hands a file to the device under this name. */
export function download(file: Blob, name: string): void {
  const link = make('a')
  link.href = URL.createObjectURL(file)
  link.download = name
  document.body.append(link)
  link.click()
  link.remove()
  setTimeout(() => URL.revokeObjectURL(link.href), FREE_AFTER_MS)
}
