/** Relays of one's own on this machine, each a process as it would be on a server. */
import { spawn, type ChildProcess } from 'node:child_process'
import { readdirSync, rmSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { createInterface } from 'node:readline'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Plain } from './setting.ts'
import { trialGenesis } from './trial.ts'

export interface RelayProcess {
  /** What clients need to know of it. The same after a restart. */
  line: string
  /** Politely, or by SIGKILL as by a power cut. */
  stop(signal?: NodeJS.Signals): Promise<void>
  restart(): Promise<void>
  /** Of a relay that is stopped: all but its key is lost. */
  loseDisk(): void
}

export function keepKeyAlone(data: string): void {
  for (const name of readdirSync(data)) if (name !== 'relay.key') rmSync(join(data, name), { recursive: true })
}

export interface RelayProcesses {
  /** A line for each relay that has a process of its own. */
  lines: string[]
  relays: RelayProcess[]
  /** The first block of their registry of names. */
  genesis: Uint8Array | undefined
  stop(): Promise<void>
}

interface Size {
  /** Relays with a process each: those that a page knows. */
  alone?: number
  /** More of the same network, which share one process. */
  together?: number
  names?: boolean
  /** The name that strangers reach a relay by. */
  called?(host: string): string
  /** The number of one that runs another program than the others. */
  odd?: { number: number; script: string }
  /** Takes what relays write into their logs. */
  hear?(line: string): void
}

/** A page that knows three relays, and as many operators beside them as it takes to register names. */
export const NETWORK = { alone: 3, together: 4, names: true }
export const networkPorts = (first: number) =>
  Array.from({ length: NETWORK.alone + NETWORK.together }, (_, at) => ['RELAY_PORT', first + at] as const)

/**
 * Keys and mail stay in `data`: a relay with a new key would look like an attack to everybody who knows the old one. With
 * 0 for the first port, each takes a free one.
 */
export async function startRelays(data: string, firstPort: number, { alone = 3, together = 0, names = false, called, odd, hear = console.error }: Size = {}): Promise<RelayProcesses> {
  const shared = { links: join(data, 'links'), ...(names && { genesis: join(data, 'genesis') }) }
  const folderOf = (at: number) => join(data, `relay-${at + 1}`)
  const portOf = (at: number) => firstPort && firstPort + at
  const starts = await Promise.allSettled([
    ...Array.from({ length: alone }, (_, at) => startProcess(at + 1 === odd?.number ? odd.script : '../relay/main.ts', portOf(at), 1, (port) =>
      // Names of their own: plain localhost means a tunnel on the device to the client, and browsers know both.
      ({ data: folderOf(at), port, name: `r${at + 1}.localhost`, ...shared }), hear)),
    ...(together ? [startProcess('relays-together.ts', portOf(alone), together, (port) => ({ data, port, first: alone + 1, count: together, ...shared }), hear)] : []),
  ])
  const houses = starts.flatMap((start) => (start.status === 'fulfilled' ? [start.value] : []))
  const stop = async (): Promise<void> => void (await Promise.all(houses.map((house) => house.stop())))
  try {
    const failed = starts.find((start) => start.status === 'rejected')
    if (failed) throw failed.reason
    const lines = houses.flatMap((house) => house.lines)
    await writeFile(shared.links, `${lines.join('\n')}\n`)
    const genesis = shared.genesis ? await trialGenesis(shared.genesis, lines.map((line, at) => ({ line, data: folderOf(at) })), { called }) : undefined
    const relays = houses.slice(0, alone).map((house, at) => ({ ...house, line: house.lines[0]!, loseDisk: () => keepKeyAlone(folderOf(at)) }))
    return { lines: lines.slice(0, alone), relays, genesis, stop }
  } catch (error) {
    await stop()
    throw error
  }
}

/** Where everything runs on one machine, it is no news that a network comes together. */
const EXPECTED = /linked to ws:\/\/r\d+\.localhost|: there is no .* yet\.|names: this relay takes part/

/** It prints a line for each of its `count` relays. */
async function startProcess(script: string, port: number, count: number, settings: (port: number) => Record<string, string | number>, hear: (line: string) => void) {
  let child: ChildProcess | undefined
  const end = (): void => void child?.kill()
  const start = (at: number): Promise<string[]> => {
    // However this process ends, it leaves no relay behind.
    process.once('exit', end)
    const words = Object.entries(settings(at)).flatMap(([name, value]) => [`--${name}`, String(value)])
    const starting = child = spawn(process.execPath, ['--import', 'tsx', fileURLToPath(new URL(script, import.meta.url)), ...words], {
      stdio: ['ignore', 'pipe', 'pipe'],
      // The page's own settings are not the relay's.
      env: { ...process.env, DATA: undefined, PORT: undefined, NAME: undefined },
    })
    createInterface(starting.stderr!).on('line', (line) => { if (!EXPECTED.test(line)) hear(line) })
    return new Promise((resolve, reject) => {
      const lines: string[] = []
      createInterface(starting.stdout!).on('line', (line) => { if (lines.push(line) === count) resolve(lines) })
      starting.once('exit', () => reject(new Plain(`The relay on port ${at} did not start.`)))
    })
  }
  const lines = await start(port)
  return {
    lines,
    async stop(signal: NodeJS.Signals = 'SIGTERM') {
      const ending = child
      child = undefined
      process.off('exit', end)
      if (!ending || ending.exitCode !== null || ending.signalCode !== null) return
      const gone = new Promise((resolve) => ending.once('exit', resolve))
      ending.kill(signal)
      await gone
    },
    async restart() {
      if (!child) await start(Number(new URL(lines[0]!).port))
    },
  }
}
