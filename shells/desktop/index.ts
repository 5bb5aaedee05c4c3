/** A stand-in for the desktop shell: the record in its file, a window without a frame, and a tray, in one folder. */
import { join } from 'node:path'
import { Refusal, type Methods, type ShellProcess } from '../bridge.ts'
import { Miner } from '../miner.ts'
import { Notices } from '../notices.ts'
import { Prover } from '../prover.ts'
import { SiteWindow } from '../sites.ts'
import { Updater } from '../updater.ts'
import { VaultFile } from '../vault-file.ts'
import { Desk } from './desk.ts'
import { DeskEngine } from './engine.ts'

export interface DesktopShell extends ShellProcess {
  platform: 'desktop'
  notices: Notices
  /** What somebody does with the window and the tray. */
  desk: Desk
  network: DeskEngine
  updater: Updater
  miner: Miner
  prover: Prover
  sites: SiteWindow
}

export interface Desktop {
  system?: 'windows' | 'linux' | 'macos'
  /** The key whose releases it installs: 64 hex digits. */
  publisher?: string
  /** Where the product's site is: a shell without an updater looks there for releases. */
  site?: string
}

/** The real one opens them in a profile without cookies or history; here every socket is a connection of its own anyway. */
const SEPARATE_SOCKETS = `globalThis.__zelnaEph = {
  v: 1,
  open(address) {
    const socket = new WebSocket(address)
    socket.binaryType = 'arraybuffer'
    return socket
  },
}`

/** Each call is a start of the application on the same machine. */
export function desktopShell(home: string, { system = 'windows', publisher = '', site = '' }: Desktop = {}): DesktopShell {
  const file = new VaultFile(() => join(home, 'vault'))
  const notices = new Notices(join(home, 'notices'))
  const desk = new Desk(notices)
  const network = new DeskEngine()
  const miner = new Miner()
  const prover = new Prover()
  const sites = new SiteWindow()
  const updater = new Updater(join(home, 'updates'), 'windows', publisher)
  updater.relaunch = () => desk.window?.reload()
  return {
    platform: 'desktop',
    system,
    notices,
    desk,
    network,
    overlay: network.overlay,
    script: SEPARATE_SOCKETS,
    flags: (origin) => network.flags(origin),
    updater,
    miner,
    prover,
    sites,
    methods: {
      zelna_vault_read: () => file.read(),
      zelna_vault_write: (args: Parameters<VaultFile['write']>[0]) => file.write(args),
      zelna_vault_clear: () => file.clear(),
      zelna_vault_stat: () => file.stat(),
      ...notices.methods,
      ...desk.methods,
      ...network.methods,
      ...miner.forDesktop,
      ...prover.forDesktop,
      ...(system === 'macos' ? {} : sites.forDesktop),
      ...(system === 'windows' ? updating(updater) : looking(site, network)),
    },
    plugWindow: (window) => void (desk.window = sites.window = window),
  }
}

const updating = (updater: Updater): Methods => ({
  zelna_update_status: () => updater.status(),
  zelna_update_offer: (body: Uint8Array, { 'x-zelna-json-len': length }: Record<string, string>) =>
    updater.offer(Buffer.from(body.subarray(0, Number(length))), Buffer.from(body.subarray(Number(length)))),
  zelna_update_table: (body: Uint8Array) => updater.table(Buffer.from(body)),
  zelna_update_chunk: (body: Uint8Array, { 'x-zelna-idx': at }: Record<string, string>) => updater.chunk(Buffer.from(body), Number(at)),
  zelna_update_finish: () => updater.finish(),
  zelna_update_install: () => updater.install(),
  zelna_update_clear: () => updater.clear(),
  zelna_update_wipe: () => updater.wipe(),
})

const looking = (site: string, network: DeskEngine): Methods => ({
  zelna_site_release: async () => {
    const [json, sig] = await Promise.all(['release.json', 'release.sig'].map((name) => network.fetch(`${site}/${name}`).catch(() => {
      throw new Refusal('site')
    })))
    return { json: json!.toString('base64'), sig: sig!.toString().trim() }
  },
  zelna_open_download: () => console.log(`[the browser opens] ${site}/download/Zelna-Setup-amd64.deb`),
  zelna_open_downloads: () => console.log('[the folder of downloads opens]'),
})
