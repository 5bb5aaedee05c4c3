import { shell } from '../../base/shell.ts'

/** Whether this is a phone or a tablet, also one that names itself a desktop; undefined where it can't be told. */
export function mobileAgent(): boolean | undefined {
  if (shell()?.platform === 'android') return true
  try {
    const { userAgent, maxTouchPoints } = navigator
    return /android|iphone|ipad|ipod/i.test(userAgent) || (/macintosh/i.test(userAgent) && maxTouchPoints > 1)
  } catch {
    return undefined
  }
}
