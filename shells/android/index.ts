/** A stand-in for the Android shell: what it owns of a phone, in one folder. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ShellProcess } from '../bridge.ts'
import { Notices } from '../notices.ts'
import { Chip } from './chip.ts'
import { Engine } from './engine.ts'
import { LockPolicy } from './lock.ts'
import { EnginePolicy } from './policy.ts'
import { vaultPlugin } from './vault.ts'
import { Watcher } from './watcher.ts'

export interface AndroidShell extends ShellProcess {
  platform: 'android'
  chip: Chip
  /** What somebody does with the phone. */
  phone: LockPolicy
  watcher: Watcher
  notices: Notices
  engine: Engine
}

/** Each call is a start of the app: whoever opens `home` again is the same phone, after its app was killed. */
export function androidShell(home: string): AndroidShell {
  mkdirSync(join(home, 'app'), { recursive: true })
  const chip = new Chip(join(home, 'chip'))
  const phone = new LockPolicy(chip)
  const notices = new Notices(join(home, 'notices'))
  const engine = new Engine(new EnginePolicy(join(home, 'network'), chip))
  const watcher = new Watcher(notices.show, engine.dial)
  return {
    platform: 'android',
    chip,
    phone,
    watcher,
    notices,
    engine,
    methods: { ...vaultPlugin(join(home, 'app'), chip), ...phone.methods, ...watcher.methods, ...notices.methods },
    plugWindow: (window) => void (phone.window = window),
  }
}
