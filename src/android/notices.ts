/**
 * The phone's own notices. They come half a minute late or more: whoever watches two phones must not learn from them who writes
 * to whom. The phone's owner may take the permission back while the client runs.
 */
import { shell, shellOffers } from '../base/shell.ts'
import { withTimeout } from '../base/time.ts'
import { notifyEnabled, type ShellNotices } from '../platform/index.ts'

const ASK_MS = 8000
const DELAY_MS = 30_000

interface Waiting {
  timer: ReturnType<typeof setTimeout>
  /** Unless the shell itself holds the due time, which no lock and no killed page can cost. */
  show?: () => void
}
/** One for everything that comes until it shows. */
let waiting: Waiting | undefined

const someTime = (): number => Math.round(DELAY_MS * (1 + Math.random()))

/** Right before a lock: what the page has fetched already, nobody else would ring for. */
export function apkNotifyFlush(): void {
  const due = waiting
  waiting = undefined
  clearTimeout(due?.timer)
  if (notifyEnabled()) due?.show?.()
}

/** `switched`: the phone learns at once whether to watch. */
export function phoneNotices(switched: () => void): ShellNotices {
  let allowed = false
  const call = (method: string, args?: object): Promise<boolean> =>
    shell()!.call(`ZelnaNotices.${method}`, args).then((answer) => (answer as { on?: unknown } | undefined)?.on === true, () => false)
  const look = async (): Promise<boolean> => (allowed = await call('allowed'))
  void look()
  document.addEventListener('visibilitychange', () => void look())
  return {
    allowed: () => allowed,
    ask: async () => (allowed = await withTimeout(call('ask'), ASK_MS).catch(look)),
    switched,
    showMoney(title, body) {
      if (shellOffers('ZelnaNotices.notifyWalletAt')) void call('notifyWalletAt', { title, body, delayMs: someTime() })
    },
    show(title, body) {
      if (waiting) return
      const delayMs = someTime()
      const held = shellOffers('ZelnaNotices.showAt')
      if (held) void call('showAt', { title, body, delayMs })
      waiting = { timer: setTimeout(apkNotifyFlush, delayMs), ...(!held && { show: () => void call('show', { title, body }) }) }
    },
  }
}
