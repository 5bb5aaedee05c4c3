/** Relays of one's own on this machine, each a process as it would be on a server. */
import { spawn, type ChildProcess } from 'node:child_process'
import { createInterface } from 'node:readline'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Plain } from './setting.ts'

const RELAY = fileURLToPath(new URL('../relay/main.ts', import.meta.url))

export interface RelayProcesses {
  /** What clients need to know of them, a line each. */
  lines: string[]
  stop(): Promise<void>
}

/**
 * Keys and mail stay in `data`: a relay with a new key would look like an attack to everybody who knows the old one. With
 * 0 for the first port, each takes a free one.
 */
export async function startRelays(data: string, firstPort: number, count = 3): Promise<RelayProcesses> {
  const processes: ChildProcess[] = []
  const stop = async (): Promise<void> => {
    await Promise.all(processes.map((child) => new Promise<void>((resolve) => {
      if (child.exitCode !== null || child.signalCode !== null) return resolve()
      child.once('exit', () => resolve())
      child.kill('SIGTERM')
    })))
  }
  try {
    const starts = Array.from({ length: count }, (_, at) => {
      const port = firstPort && firstPort + at
      // Names of their own: plain localhost means a tunnel on the device to the client, and browsers know both.
      const name = `r${at + 1}.localhost`
      const child = spawn(process.execPath, ['--import', 'tsx', RELAY, '--data', join(data, `relay-${at + 1}`), '--port', String(port), '--name', name], {
        stdio: ['ignore', 'pipe', 'inherit'],
        // The page's own settings are not the relay's.
        env: { ...process.env, DATA: undefined, PORT: undefined, NAME: undefined },
      })
      processes.push(child)
      // However this process ends, it leaves no relay behind.
      process.once('exit', () => child.kill())
      return new Promise<string>((resolve, reject) => {
        createInterface(child.stdout!).once('line', resolve)
        child.once('exit', () => reject(new Plain(`The relay on port ${port} did not start.`)))
      })
    })
    return { lines: await Promise.all(starts), stop }
  } catch (error) {
    await stop()
    throw error
  }
}
