/** For tests: real relays in this process, and the deposits' steady loop at a pace that a test can wait for. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Caller, keyOf } from '../relay/caller.ts'
import { startRelay, type Relay } from '../relay/index.ts'
import { plugWorld, relays, slotLoop, type RelayEntry } from '../src/net/index.ts'
import { decodeRequest, encodeResponse, type Request } from '../src/wire/index.ts'

const FASTER = 200
/** Weeks pass here in a second: what a relay takes in a second would end them, on a fast machine only. */
const limits = { requestsPerSecond: 1e6, signatureChecksPerSecond: 1e6 }

export interface House {
  relay: Relay
  entry: RelayEntry
  /** What was asked of it. */
  asked: Request[]
  /** Changes or withholds an answer. */
  lies?: ((request: Request, answer: Uint8Array) => Uint8Array | undefined | Promise<never>) | undefined
  up: boolean
}

/** They know nothing of each other. */
export async function openHouses(count: number): Promise<{ houses: House[]; end(): Promise<void> }> {
  const home = mkdtempSync(join(tmpdir(), 'zelna-channels-'))
  const houses = await Promise.all(Array.from({ length: count }, (_, at) => openHouse(join(home, `r${at}`), `r${at}.test`)))
  relays.splice(0, relays.length, ...houses.map(({ entry }) => entry))
  plugWorld({ after: (ms, run) => setTimeout(run, ms / FASTER) })
  const stop = slotLoop()
  return {
    houses,
    async end() {
      stop()
      relays.length = 0
      await Promise.all(houses.map(({ relay }) => relay.stop()))
      rmSync(home, { recursive: true, force: true })
    },
  }
}

async function openHouse(data: string, name: string): Promise<House> {
  const relay = await startRelay({ data, port: false, limits })
  const caller = await Caller.connect(relay.connect(), keyOf(relay.line))
  await caller.ask({ kind: 'Hello', anonymous: true })
  const house: House = { relay, asked: [], up: true, entry: undefined as never }
  house.entry = {
    url: `wss://${name}`,
    key: relay.line,
    anonCh: {
      ready: () => house.up,
      async rpc(bytes: Uint8Array) {
        const request = decodeRequest(bytes)
        house.asked.push(request)
        const answer = encodeResponse(await caller.ask(request))
        const said = house.lies ? await house.lies(request, answer) : answer
        if (!said) throw new Error('timeout')
        return said
      },
    },
  } as unknown as RelayEntry
  return house
}
