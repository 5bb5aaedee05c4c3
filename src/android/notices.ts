/** The phone's own notices. Its owner may take the permission back while the client runs. */
import { shell } from '../base/shell.ts'
import type { ShellNotices } from '../platform/index.ts'

export function phoneNotices(): ShellNotices {
  let allowed = false
  const call = (method: string, args?: object): Promise<boolean> =>
    shell()!.call(`ZelnaNotices.${method}`, args).then((answer) => (answer as { on?: unknown } | undefined)?.on === true, () => false)
  const look = async (): Promise<void> => void (allowed = await call('allowed'))
  void look()
  document.addEventListener('visibilitychange', () => void look())
  return {
    allowed: () => allowed,
    ask: async () => (allowed = await call('ask')),
    show: (title, body) => void call('show', { title, body }),
  }
}
