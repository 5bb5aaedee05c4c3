/** Relays of one's own on this machine, each a process as it would be on a server. */
import { spawn, type ChildProcess } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { createInterface } from 'node:readline'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Plain } from './setting.ts'

const RELAY = fileURLToPath(new URL('../relay/main.ts', import.meta.url))

export interface RelayProcess {
  /** What clients need to know of it. The same after a restart. */
  line: string
  /** Politely, or by SIGKILL as by a power cut. */
  stop(signal?: NodeJS.Signals): Promise<void>
  restart(): Promise<void>
}

export interface RelayProcesses {
  /** A line each. */
  lines: string[]
  relays: RelayProcess[]
  stop(): Promise<void>
}

/**
 * Keys and mail stay in `data`: a relay with a new key would look like an attack to everybody who knows the old one. With
 * 0 for the first port, each takes a free one.
 */
export async function startRelays(data: string, firstPort: number, count = 3): Promise<RelayProcesses> {
  const links = join(data, 'links')
  const starts = await Promise.allSettled(Array.from({ length: count }, (_, at) =>
    // Names of their own: plain localhost means a tunnel on the device to the client, and browsers know both.
    startRelay(join(data, `relay-${at + 1}`), firstPort && firstPort + at, `r${at + 1}.localhost`, links)))
  const relays = starts.flatMap((start) => (start.status === 'fulfilled' ? [start.value] : []))
  const stop = async (): Promise<void> => void (await Promise.all(relays.map((relay) => relay.stop())))
  const failed = starts.find((start) => start.status === 'rejected')
  if (failed) {
    await stop()
    throw failed.reason
  }
  const lines = relays.map(({ line }) => line)
  await writeFile(links, `${lines.join('\n')}\n`)
  return { lines, relays, stop }
}

async function startRelay(data: string, port: number, name: string, links: string): Promise<RelayProcess> {
  let child: ChildProcess | undefined
  const end = (): void => void child?.kill()
  const start = (at: number): Promise<string> => {
    // However this process ends, it leaves no relay behind.
    process.once('exit', end)
    const starting = child = spawn(process.execPath, ['--import', 'tsx', RELAY, '--data', data, '--port', String(at), '--name', name, '--links', links], {
      stdio: ['ignore', 'pipe', 'inherit'],
      // The page's own settings are not the relay's.
      env: { ...process.env, DATA: undefined, PORT: undefined, NAME: undefined },
    })
    return new Promise((resolve, reject) => {
      createInterface(starting.stdout!).once('line', resolve)
      starting.once('exit', () => reject(new Plain(`The relay on port ${at} did not start.`)))
    })
  }
  const line = await start(port)
  return {
    line,
    async stop(signal = 'SIGTERM') {
      const ending = child
      child = undefined
      process.off('exit', end)
      if (!ending || ending.exitCode !== null || ending.signalCode !== null) return
      const gone = new Promise((resolve) => ending.once('exit', resolve))
      ending.kill(signal)
      await gone
    },
    async restart() {
      if (!child) await start(Number(new URL(line).port))
    },
  }
}
