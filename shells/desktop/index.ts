/** A stand-in for the desktop shell: the record in its file, a window without a frame, and a tray, in one folder. */
import { join } from 'node:path'
import type { ShellProcess } from '../bridge.ts'
import { Notices } from '../notices.ts'
import { VaultFile } from '../vault-file.ts'
import { Desk } from './desk.ts'
import { DeskEngine } from './engine.ts'

export interface DesktopShell extends ShellProcess {
  platform: 'desktop'
  notices: Notices
  /** What somebody does with the window and the tray. */
  desk: Desk
  network: DeskEngine
}

/** Each call is a start of the application on the same machine. */
export function desktopShell(home: string, system: 'windows' | 'linux' | 'macos' = 'windows'): DesktopShell {
  const file = new VaultFile(() => join(home, 'vault'))
  const notices = new Notices(join(home, 'notices'))
  const desk = new Desk(notices)
  const network = new DeskEngine()
  return {
    platform: 'desktop',
    system,
    notices,
    desk,
    network,
    flags: (origin) => network.flags(origin),
    methods: {
      zelna_vault_read: () => file.read(),
      zelna_vault_write: (args: Parameters<VaultFile['write']>[0]) => file.write(args),
      zelna_vault_clear: () => file.clear(),
      zelna_vault_stat: () => file.stat(),
      ...notices.methods,
      ...desk.methods,
      ...network.methods,
    },
    plugWindow: (window) => void (desk.window = window),
  }
}
