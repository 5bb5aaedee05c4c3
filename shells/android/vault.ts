/** The vault of the Android shell: the sealed record, keys in the phone's chip, and accounts that were set aside. */
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Refusal, type Methods } from '../bridge.ts'
import { VaultFile } from '../vault-file.ts'
import { Chip, type Kind, type Made } from './chip.ts'

/** The secret of an account without a password, under a key of the chip. */
interface Wrap {
  id: string
  sealed: string
}
interface SealRequest {
  secret: string
  expectId: string
  udr?: boolean
  requireUdr?: boolean
  requireSb?: boolean
  ts?: number
}

export function vaultPlugin(home: string, chip: Chip): Methods {
  /** Another one with every start of the shell, but not with a reload of its page. */
  const proc = randomBytes(8).toString('hex')
  const current = join(home, 'vault')
  const aside = (ts: number | string): string => join(home, `aside.${ts}`)
  const stamps = (): string[] => readdirSync(home).filter((name) => name.startsWith('aside.'))
  const file = new VaultFile(() => current)
  mkdirSync(current, { recursive: true })

  const folderOf = (ts?: number): string => {
    if (ts === undefined) return current
    if (!Number.isSafeInteger(ts) || !existsSync(aside(ts))) throw new Refusal('arg')
    return aside(ts)
  }
  const wrapIn = (folder: string): Wrap | undefined =>
    existsSync(join(folder, 'secret')) ? (JSON.parse(readFileSync(join(folder, 'secret'), 'utf8')) as Wrap) : undefined

  const phone = () => ({ canUdr: chip.screenLock, hasSb: chip.hasStrongBox, sdk: chip.sdk, proc })
  const stateOf = (wrap: Wrap | undefined) => {
    if (!wrap) return { state: 'none', id: '', lvl: '', udr: false, ...phone() }
    const { lvl = '', udr = false } = chip.of(wrap.id) ?? {}
    return { state: chip.state(wrap.id) as string, id: wrap.id, lvl, udr, ...phone() }
  }

  /** Under a new stamp; nothing when there is no account here. */
  const setAside = (): number | undefined => {
    if (readdirSync(current).length === 0) return undefined
    let ts = Date.now()
    while (existsSync(aside(ts))) ts++
    renameSync(current, aside(ts))
    return ts
  }

  return {
    'ZelnaVault.vaultRead': () => file.read(),
    'ZelnaVault.vaultWrite': (args: Parameters<VaultFile['write']>[0]) => file.write(args),
    'ZelnaVault.vaultClear': () => file.clear(),
    'ZelnaVault.vaultStat': () => file.stat(),

    'ZelnaVault.ksCreate': ({ kind }: { kind: Kind }): Made => {
      if (kind !== 'vault' && kind !== 'panic') throw new Refusal('arg')
      return chip.create(kind)
    },
    'ZelnaVault.ksMix': ({ id, kcv, input }: { id: string; kcv: string; input: string }) => {
      const state = chip.state(id, kcv)
      if (state !== 'ok') throw new Refusal(state)
      return { out: chip.mac(id, Buffer.from(input, 'base64')).toString('base64') }
    },
    'ZelnaVault.ksProbe': ({ id, kcv }: { id: string; kcv: string }) => ({ state: chip.state(id, kcv), proc }),
    'ZelnaVault.ksDrop': ({ kind, keep }: { kind: Kind; keep: string[] }) => {
      // The page may have forgotten an account that was set aside; its record still names its key.
      const aside = stamps().map((name) => join(home, name, 'record')).filter(existsSync).map((path) => readFileSync(path, 'utf8').slice(-1000))
      chip.drop((id, its) => its === kind && !keep.includes(id) && !aside.some((tail) => tail.includes(id)))
    },
    'ZelnaVault.ksWipe': () => {
      // The way to the network is no account's: who begins anew must not be seen past the old proxy.
      chip.drop((_id, kind) => kind !== 'net')
      rmSync(join(current, 'secret'), { force: true })
      for (const name of stamps()) rmSync(join(home, name), { recursive: true })
    },

    'ZelnaVault.devOpen': ({ ts }: { ts?: number }) => {
      const wrap = wrapIn(folderOf(ts))
      const found = stateOf(wrap)
      if (!wrap || found.state !== 'ok') return found
      const secret = chip.open(wrap.id, wrap.sealed)
      return secret ? { ...found, secret: secret.toString('base64') } : { ...found, state: 'corrupt' }
    },
    'ZelnaVault.devProbe': ({ ts }: { ts?: number }) => stateOf(wrapIn(folderOf(ts))),
    'ZelnaVault.devSeal': ({ secret, expectId, udr = false, requireUdr, requireSb, ts }: SealRequest) => {
      const folder = folderOf(ts)
      const before = wrapIn(folder)
      if ((before?.id ?? '') !== expectId) throw new Refusal('cas')
      if ((requireUdr && udr && !chip.screenLock) || (requireSb && !chip.hasStrongBox)) throw new Refusal('fail')
      const { id } = chip.create('dev', { udr: udr && chip.screenLock })
      const wrap: Wrap = { id, sealed: chip.seal(id, Buffer.from(secret, 'base64')) }
      writeFileSync(join(folder, 'secret.new'), JSON.stringify(wrap), { mode: 0o600, flush: true } as object)
      renameSync(join(folder, 'secret.new'), join(folder, 'secret'))
      if (before) chip.drop((old) => old === before.id)
      return stateOf(wrap)
    },

    // `data`: a record that still lay in the page's own store.
    'ZelnaVault.vaultQuarantine': ({ data }: { data?: string }) => {
      if (data) file.write({ data, expectVer: file.read().ver })
      const ts = setAside()
      if (!ts) throw new Refusal('io')
      mkdirSync(current)
      return { ts }
    },
    'ZelnaVault.vaultUnquarantine': ({ ts }: { ts: number }) => {
      const back = folderOf(ts)
      const replaced = setAside()
      rmSync(current, { recursive: true, force: true })
      renameSync(back, current)
      return replaced ? { ts: replaced } : {}
    },
  }
}
