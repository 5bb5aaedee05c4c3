/** A line to a relay that is as long and as narrow as it is told, and counts what came down. */
import { connect, createServer, type AddressInfo } from 'node:net'

export interface Width {
  bytesPerSecond?: number
  /** There and back. */
  roundMs?: number
}
export interface Narrow {
  /** The relay's, by way of this one. */
  line: string
  readonly down: number
  end(): void
}

export async function narrow(line: string, { bytesPerSecond = Infinity, roundMs = 0 }: Width = {}): Promise<Narrow> {
  const relay = Number(new URL(line).port)
  let down = 0
  /** When the line has carried all that it was given. */
  let free = 0
  const server = createServer((client) => {
    const far = connect(relay, '127.0.0.1')
    // One behind the other, however the timers fall.
    let up = Promise.resolve()
    let back = Promise.resolve()
    const due = async (at: number): Promise<void> => void (at > performance.now() && (await new Promise((come) => setTimeout(come, at - performance.now()))))
    client.on('data', (bytes) => {
      const at = performance.now() + roundMs / 2
      up = up.then(() => due(at)).then(() => void far.write(bytes))
    })
    far.on('data', (bytes) => {
      down += bytes.length
      free = Math.max(free, performance.now()) + (1000 * bytes.length) / bytesPerSecond
      const at = free + roundMs / 2
      back = back.then(() => due(at)).then(() => void client.write(bytes))
    })
    for (const [one, other] of [[client, far], [far, client]] as const) {
      one.on('error', () => {})
      one.on('close', () => other.destroy())
    }
  })
  await new Promise<void>((open) => server.listen(0, '127.0.0.1', open))
  const { port } = server.address() as AddressInfo
  return { line: line.replace(`:${relay}?`, `:${port}?`), get down() { return down }, end: () => void server.close() }
}
