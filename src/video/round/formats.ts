/** In what a round film is recorded here. */
import { device } from '../../base/device.ts'
import { shell } from '../../base/shell.ts'

/** What every phone plays comes first: some engines refuse a recording in WebM. */
export const VN_MIMES = [
  'video/mp4;codecs=avc1.42E01E,mp4a.40.2', 'video/mp4;codecs=avc1.42E01E,opus', 'video/mp4',
  'video/webm;codecs=vp9,opus', 'video/webm;codecs=vp8,opus', 'video/webm',
] as const

/** What the last look found, for the browser that it was made with. */
export const VN_PROBE_KEY = 'zelna_vnprobe'

/** There the system's own codecs record, and claim what they cannot do: only a film that played back counts. */
export const onLinuxShell = (): boolean => shell()?.system === 'linux'
let _vnLinMime: string | undefined
export const vnProbed = (mime: string): void => void (_vnLinMime = mime)
/** The next start looks again. */
export function vnLinForget(): void {
  if (onLinuxShell()) device.remove(VN_PROBE_KEY)
}

/** "" for none. */
export function vnMime(): string {
  if (typeof MediaRecorder !== 'function') return ''
  return (onLinuxShell() ? _vnLinMime : VN_MIMES.find((type) => MediaRecorder.isTypeSupported(type))) ?? ''
}
