/** Settings of the commands, and the sentences that say what is wrong with them. */
import { createServer } from 'node:net'

/** A wrong setting or a busy port: the sentence is all that a person needs to see. */
export class Plain extends Error {}

export function port(name: string, standard: number): number {
  const text = process.env[name] ?? String(standard)
  const value = Number(text)
  if (!/^\d+$/.test(text) || value < 1 || value > 65535) throw new Plain(`${name}=${text} is no port: choose one from 1 to 65535.`)
  return value
}

/** Before anything is started, so that nothing has to be ended again. */
export async function freePorts(ports: readonly (readonly [setting: string, port: number])[]): Promise<void> {
  for (const [setting, wanted] of ports) {
    await new Promise<void>((resolve, reject) => {
      const probe = createServer()
      probe.once('error', () => reject(new Plain(`Port ${wanted} is in use. Choose another: ${setting}=${wanted + 100} npm start`)))
      probe.listen(wanted, 'localhost', () => probe.close(() => resolve()))
    })
  }
}

/** Ends what a command started when the command is ended, however that happens. A second Ctrl-C does not wait. */
export function onEnd(stop: () => Promise<unknown>): void {
  let ending = false
  const end = (): void => {
    if (ending) process.exit(1)
    ending = true
    void stop().finally(() => process.exit(0))
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, end)
  // npm that is ended alone, not by the keyboard, tells nobody.
  const parent = process.ppid
  if (process.env.npm_lifecycle_event) {
    setInterval(() => { if (process.ppid !== parent && !ending) end() }, 500).unref()
  }
}
