/** A stand-in for the Android shell: what it owns of a phone, in one folder. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ShellProcess } from '../bridge.ts'
import { Notices } from '../notices.ts'
import { Chip } from './chip.ts'
import { Documents } from './documents.ts'
import { Engine } from './engine.ts'
import { Envelopes } from './envelopes.ts'
import { LockPolicy } from './lock.ts'
import { EnginePolicy } from './policy.ts'
import { Services } from './services.ts'
import { vaultPlugin } from './vault.ts'
import { Watcher } from './watcher.ts'

export interface AndroidShell extends ShellProcess {
  platform: 'android'
  chip: Chip
  /** What somebody does with the phone. */
  phone: LockPolicy
  watcher: Watcher
  notices: Notices
  services: Services
  documents: Documents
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
  const services = new Services(phone, notices.show)
  const documents = new Documents(join(home, 'documents'))
  const envelopes = new Envelopes(join(home, 'store'))
  return {
    platform: 'android',
    chip,
    phone,
    watcher,
    notices,
    services,
    documents,
    engine,
    methods: Object.assign({}, vaultPlugin(join(home, 'app'), chip), ...[phone, watcher, notices, services, envelopes, documents].map(({ methods }) => methods)),
    plugWindow: (window) => void (phone.window = window),
  }
}
