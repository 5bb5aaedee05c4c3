/** The transport of the page and the settings of the phone's engine, which outlives the page: who follows whom, and when. */
import { applyTransportPolicy, bringUpAll, clocks, currentServersText, nativePlainWsBlocked, relays, updateStatus, type NetTransport } from '../../net/index.ts'
import { agree, chosenTransport, modeView, nativeSpecs, netTransportPersist, netTransportStored, plugModeEngine, type ModeEngine } from '../../transport/index.ts'
import { t } from '../../base/text.ts'
import { link, NT_CAP_YGG } from '../engine/link.ts'
import { nativeCfg, nativeGetCfg, nativeSetCfg, type View } from './config.ts'

const YGG_ON = 4
const wishOf = (mode: NetTransport) => ({ yggEnabled: mode !== 'clearnet', yggOnly: mode === 'ygg-only' })

/** What an engine doesn't tell can't disagree. */
function netTransportEngineAgrees(mode: NetTransport, view: View | undefined = nativeCfg): boolean {
  const { yggEnabled, yggOnly } = wishOf(mode)
  return (view?.yggEnabled ?? yggEnabled) === yggEnabled && (view?.yggOnly ?? yggOnly) === yggOnly
}

const modeEngine: ModeEngine = {
  async push(mode) {
    const answer = await nativeSetCfg(wishOf(mode))
    return answer.ok ? { ok: true, eff: mode } : { ok: false, eff: mode, err: answer.error }
  },
  agrees: netTransportEngineAgrees,
  line(mode) {
    if (!nativeCfg) return ''
    if (mode === 'ygg-only' && nativeCfg.yggOnly === undefined) return t('tui.tr_pageonly')
    return t(nativeCfg.yggOnly ? 'net.tr_apk_only' : nativeCfg.yggEnabled === false ? 'net.tr_apk_off' : 'net.tr_apk_on')
  },
}

let synced = false

/**
 * Once a page. A page without a choice of its own takes the engine's; else the engine follows. It is asked first: a wish that
 * changes nothing would still make it connect everything anew.
 */
async function netTransportOnPolicy(flags: number): Promise<void> {
  if (synced) return
  synced = true
  const yggEnabled = (flags & YGG_ON) !== 0
  if (!netTransportStored()) netTransportPersist(yggEnabled ? 'auto' : 'clearnet')
  const mode = chosenTransport()
  const held = await nativeGetCfg()
  // Somebody pressed another one meanwhile: that switch tells the engine itself.
  if (mode !== chosenTransport()) return
  if (!netTransportEngineAgrees(mode, { yggEnabled, ...(held.ok && held.data) })) await agree(mode)
}

/** The engine tells what it can, or what it may, and the pool holds relays that no longer fit. */
function nativeReconcile(): void {
  // The first bring-up takes them in by itself.
  if (!clocks.bootAt) return
  const wanted = phoneSpecs(true).filter(({ native }) => native).length
  const held = relays.filter(({ native }) => native).length
  const refused = nativePlainWsBlocked() && relays.some(({ url }) => url.startsWith('ws://'))
  if (wanted !== held || refused) void bringUpAll(currentServersText())
}

/** Before the engine has told anything, its overlay counts as on. */
export const phoneSpecs = (quiet = false) => nativeSpecs({ native: true, overlayOn: !link.ready || !!(link.caps & NT_CAP_YGG), quiet })

/** `told`: with every policy, for the screens. */
export function followEngine(told: () => void): void {
  plugModeEngine(modeEngine)
  link.onReady = nativeReconcile
  link.onPolicy = () => {
    void netTransportOnPolicy(link.policy!.flags)
    if (clocks.bootAt) {
      void applyTransportPolicy()
      updateStatus()
    }
    told()
    modeView.paint()
    nativeReconcile()
  }
}
