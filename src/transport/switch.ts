/**
 * A change of the transport, and its agreement with the engine of the shell, which outlives the page. The engine's gate comes
 * first, then the pool; switches run one after another, and a newer one leaves older ones without a say.
 */
import { messageOf } from '../base/errors.ts'
import { now } from '../base/time.ts'
import { sosRebindNet } from '../lock/index.ts'
import {
  applyTransportPolicy, bringUpAll, currentServersText, restartTransportClocks, updateStatus, type NetTransport,
} from '../net/index.ts'
import { netLogPush, netLogRedact } from './log.ts'
import { chosenTransport, isTransport, netTransportPersist } from './mode.ts'

/** So long a switch waits for the engine; a later answer still counts. */
const ENGINE_MS = 1500

/** What an engine says to a mode. It never fails to answer, but may do so late. */
export interface Echo {
  ok: boolean
  /** The mode that it runs now. */
  eff: NetTransport
  /** In the engine's own word. */
  wire?: string
  err?: string
  /** The page alone keeps the other relays out: this engine can't. */
  pageOnly?: boolean
}
export interface ModeEngine {
  push(mode: NetTransport): Promise<Echo>
  agrees(mode: NetTransport): boolean
  /** One line on how the engine stands; empty for nothing to say. */
  line(mode: NetTransport): string
}
let engine: ModeEngine
export const plugModeEngine = (real: ModeEngine): void => void (engine = real)
export const modeEngine = (): ModeEngine => engine

/** The last answer that still counts, to which wish, and when it came. */
export let answered: (Echo & { req: NetTransport; at: number }) | undefined
/** Painted with every change of what the row shows. */
export const modeView = { paint: (): void => {} }

let _netTrSeq = 0
let chain: Promise<unknown> = Promise.resolve()

/** True when the answer changed the mode of the page: the engine's word is the truth. */
function netTransportEcho(mode: NetTransport, echo: Echo, seq: number): boolean {
  netLogPush('engine', echo.ok ? `${mode}: ok${echo.pageOnly ? ' (page-only Ygg-only)' : ''}` : `${mode}: ${echo.err || 'error'}`)
  if (seq !== _netTrSeq) return false
  answered = { ...echo, ...(echo.err && { err: netLogRedact(echo.err) }), req: mode, at: now() }
  modeView.paint()
  if (!echo.ok || !isTransport(echo.eff) || echo.eff === chosenTransport()) return false
  netTransportPersist(echo.eff)
  return true
}

/** Gives whether the mode changed within the time that somebody waits; what comes later rebuilds the pool by itself. */
export function agree(mode: NetTransport): Promise<boolean> {
  const seq = _netTrSeq
  let waiting = true
  return new Promise((resolve) => {
    const stop = (changed: boolean): void => {
      waiting = false
      clearTimeout(timer)
      resolve(changed)
    }
    const timer = setTimeout(() => stop(false), ENGINE_MS)
    void engine.push(mode).catch((error: unknown): Echo => ({ ok: false, eff: mode, err: messageOf(error) })).then((echo) => {
      const changed = netTransportEcho(mode, echo, seq)
      if (waiting) stop(changed)
      else if (changed) void netTransportReconcile()
    })
  })
}

/** Settles when the rebuilt pool is dialling, with the mode that then holds. */
export function setNetTransport(mode: NetTransport): Promise<NetTransport> {
  if (!isTransport(mode)) return Promise.resolve(chosenTransport())
  const seq = ++_netTrSeq
  const run = async (): Promise<NetTransport> => {
    if (seq !== _netTrSeq) return chosenTransport()
    const before = chosenTransport()
    netTransportPersist(mode)
    netLogPush('mode', `${before} → ${mode}`)
    await agree(mode)
    restartTransportClocks(before === 'clearnet')
    await netTransportReconcile()
    sosRebindNet()
    return chosenTransport()
  }
  const result = chain.then(run, run)
  chain = result
  return result
}

async function netTransportReconcile(): Promise<void> {
  // Nobody waits for handshakes: a relay that is down would hold up the switch.
  await new Promise<void>((dialling) => {
    bringUpAll(currentServersText(), { onDial: dialling }).then(dialling, () => dialling())
  })
  void applyTransportPolicy()
  updateStatus()
  modeView.paint()
}
