/** A stand-in for the Android shell: what it owns of a phone, in one folder. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ShellProcess } from '../bridge.ts'
import { Miner } from '../miner.ts'
import { Notices } from '../notices.ts'
import { Prover } from '../prover.ts'
import { SiteWindow } from '../sites.ts'
import { Chip } from './chip.ts'
import { Documents } from './documents.ts'
import { Engine } from './engine.ts'
import { Envelopes } from './envelopes.ts'
import { LockPolicy } from './lock.ts'
import { EnginePolicy } from './policy.ts'
import { Services } from './services.ts'
import { vaultPlugin } from './vault.ts'
import { Updater } from '../updater.ts'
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
  miner: Miner
  prover: Prover
  sites: SiteWindow
}

/** Each call is a start of the app: whoever opens `home` again is the same phone, after its app was killed. */
/** `publisher`: the key whose releases it installs, 64 hex digits. */
export function androidShell(home: string, publisher = ''): AndroidShell {
  mkdirSync(join(home, 'app'), { recursive: true })
  const chip = new Chip(join(home, 'chip'))
  const phone = new LockPolicy(chip)
  const notices = new Notices(join(home, 'notices'))
  const updater = new Updater(join(home, 'updates'), 'android', publisher)
  const vault = vaultPlugin(join(home, 'app'), chip)
  const engine = new Engine(new EnginePolicy(join(home, 'network'), chip), updater)
  const watcher = new Watcher(notices.show, engine.dial)
  const services = new Services(phone, notices.show)
  const documents = new Documents(join(home, 'documents'))
  const miner = new Miner()
  const prover = new Prover()
  const sites = new SiteWindow()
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
    miner,
    prover,
    sites,
    overlay: engine.overlay,
    methods: Object.assign({}, vault, ...[phone, watcher, notices, services, envelopes, documents].map(({ methods }) => methods), miner.forAndroid, prover.forAndroid, sites.forAndroid, {
      // The engine ends with its store, and every connection with it.
      'ZelnaYgg.wipeNative': (args: never) => {
        engine.stop()
        return envelopes.methods['ZelnaYgg.wipeNative']!(args)
      },
      // A release that lies here tells of the client as well.
      'ZelnaVault.ksWipe': (args: never) => {
        updater.wipe()
        return vault['ZelnaVault.ksWipe']!(args)
      },
    }),
    plugWindow: (window) => void (phone.window = window),
  }
}
