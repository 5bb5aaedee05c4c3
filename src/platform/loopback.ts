/**
 * On Android an older shell reaches relays through a proxy on the phone itself, which lets in only who knows its token. A
 * client that was never given one cannot connect and cannot say why: the shell is then asked to hand the tokens out again.
 */
import { device } from '../base/device.ts'
import { isLoopbackUrl, netTransportPlatform, relays, relayUp } from '../net/index.ts'

const TOKEN = /[?&]tok=[0-9a-f]{16}/

interface Shell {
  zelnaYgg?: { reseedLoopback?(): void }
}

/** Once a page, some time after the start. The shell reloads the page if anything changed, so this cannot go round. */
export function healLoopback(): void {
  const shell = (globalThis as Shell).zelnaYgg
  if (netTransportPlatform() || !shell?.reseedLoopback) return
  const local = relays.filter((relay) => isLoopbackUrl(relay.url))
  if (!local.length || local.some(relayUp)) return
  const stored = (device.get('zelna_servers') ?? '').split(/[\n,]/).filter((line) => /127\.0\.0\.1|localhost/.test(line))
  if (!stored.length || stored.some((line) => TOKEN.test(line))) return
  try {
    shell.reseedLoopback()
  } catch {
    // The shell is older than its own page.
  }
}
