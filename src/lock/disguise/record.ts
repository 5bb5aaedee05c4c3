/** The disguise as it is set. Whoever shows this client outside of its page (a locked phone's media controls) shows it so. */
import { hex } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { t } from '../../base/text.ts'
import { _maskSha, DISP, maskCfg, type Decoy, type MaskRecord } from '../../decoys/code.ts'

export const DECOYS: readonly Decoy[] = ['gate', 'bp', 'cycle']

export async function setMaskCfg(app: Decoy, code: string): Promise<void> {
  const s = hex(crypto.getRandomValues(new Uint8Array(8)))
  device.set(DISP, JSON.stringify({ v: 1, app, h: await _maskSha(s, code), s } satisfies MaskRecord))
}

export const clearMaskCfg = (): void => device.remove(DISP)

/** How the system's media controls show what plays: under the name and icon of the disguise. */
export function mediaFace(title: string): MediaMetadataInit {
  const { app, h } = maskCfg() ?? {}
  const masked = app && h && DECOYS.includes(app)
  return {
    title,
    artist: masked ? t(`set.disguise.${app}`) : 'Zelna',
    artwork: [{ src: masked ? `/d/${app}/icon-192.png` : '/icon-192.png', sizes: '192x192', type: 'image/png' }],
  }
}
