/** Where the client runs, and how it can be installed from there. */
import { isInstalled, onIos } from '../../kit/index.view.ts'

const IOS_OTHERS = /CriOS|FxiOS|EdgiOS|OPiOS|YaBrowser|DuckDuckGo|GSA|FBAN|FBAV|Instagram|Line|Twitter|MicroMessenger/
/** Pages inside of other applications. Whatever else runs on Android can install. */
const ANDROID_INNER = /; ?wv\b|FBAN|FBAV|Instagram|Line\/|Twitter|MicroMessenger|GSA/

export interface Way {
  sub: string
  steps: readonly string[]
  /** The browser may offer it by itself. */
  prompts: boolean
}

/** Nothing where no browser has to be left: on desktops, and where the client is installed already. */
export function wayToInstall(userAgent = navigator.userAgent): Way | undefined {
  if (isInstalled()) return undefined
  const lead = (sub: string): Way => ({ sub, steps: [], prompts: false })
  if (onIos()) {
    const safari = /Safari/.test(userAgent) && !IOS_OTHERS.test(userAgent) && 'standalone' in navigator
    return safari
      ? { sub: 'gate.sub', steps: ['gate.ios1', 'gate.iosMore', 'gate.ios2', 'gate.ios3'], prompts: false }
      : lead('gate.iosOpenSafari')
  }
  if (!/Android/.test(userAgent)) return undefined
  return ANDROID_INNER.test(userAgent)
    ? lead('gate.androidOpenChrome') : { sub: 'gate.sub', steps: ['gate.andr1', 'gate.andr2'], prompts: true }
}
