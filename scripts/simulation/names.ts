/** A client of names in Node, with relays that keep a registry, and a hand in each of its sockets. */
import { IDBFactory } from 'fake-indexeddb'
import { WebSocket } from 'ws'
import { NamesCaller, startNetwork, type Network } from '../../relay/names/network.fixture.ts'
import { b64enc } from '../../src/base/base64.ts'
import { bytesEq, hex } from '../../src/base/bytes.ts'
import { plugIndexedDB } from '../../src/base/indexed.ts'
import { waits } from '../../src/base/time.ts'
import { makeChannel, plugWorld, type RelayEntry, type RelaySocket } from '../../src/net/index.ts'
import { parseSpec } from '../../src/net/servers.ts'
import { replacePool } from '../../src/net/relays.ts'
import { blind, makeStemKey, openCall, rowHeadOf, rowId, sealAnswer } from '../../src/registry/index.ts'
import { clearRun } from '../../src/state/run.ts'
import { state } from '../../src/state/state.ts'
import { CAPABILITY, decode, decodeRequest, decodeResponse, encode, encodeResponse, type ResponseOf } from '../../src/wire/index.ts'
import { query, STEM, STEM_ANSWER, stampedCell, stemKeys } from '../../src/wire/names/index.ts'
import { Registry } from '../../src/names/chain/index.ts'
import { Found } from '../../src/names/found/resolve.ts'
import type { Socket } from '../../src/names/road/entry.ts'

/** What a socket's owner makes of a question before its relay has it. Nothing: it goes its way. */
export type Meddle = (request: Uint8Array, ask: (request: Uint8Array) => Promise<Uint8Array>) => Promise<Uint8Array> | undefined

export interface Client {
  registry: Registry
  found: Found
  /** By the number of the entry. */
  meddlers: Map<number, Meddle>
  /** How often each entry was asked anything. */
  asked: number[]
}

/** How far the clock of this device goes wrong. */
export const device = { aheadS: 0 }

export async function startNames(relays: number, speed: number, grants: readonly Uint8Array[] = []): Promise<Network> {
  plugIndexedDB(new IDBFactory())
  clearRun()
  state.nsVault = {}
  state.fileKey = new Uint8Array(32).fill(7)
  waits.scale = 1 / speed
  const network = await startNetwork(relays, speed, grants)
  // The page's clock may be moved where a driver sits at it.
  Object.defineProperty(globalThis, 'navigator', { configurable: true, value: { webdriver: true } })
  Object.defineProperty(globalThis, '__skew', { configurable: true, get: () => (network.now() + device.aheadS) * 1000 - Date.now() })
  plugWorld({
    webSocket(address) {
      const socket = new WebSocket(address)
      socket.binaryType = 'arraybuffer'
      return socket as unknown as RelaySocket
    },
  })
  return network
}

/** `own`: the relays of the person's list, by their numbers. */
export async function connectNames(network: Network, own: readonly number[]): Promise<Client> {
  const ready = { ready: () => true, connecting: () => false }
  const pool = own.map((i) => ({
    ...parseSpec(network.relays[i]!.line)!, idCh: ready, anonCh: ready, relVer: { caps: Number(CAPABILITY.names2) },
  }) as unknown as RelayEntry)
  replacePool(pool)
  const meddlers: Client['meddlers'] = new Map()
  const asked = network.relays.map(() => 0)
  const dial = (relay: RelayEntry): Socket => {
    const number = network.keys.findIndex(({ publicKey }) => hex(publicKey) === relay.key)
    const channel = makeChannel('eph', relay, { isolated: true, rpcMs: 20_000 })
    const ask = channel.rpc.bind(channel)
    channel.rpc = (request) => {
      asked[number]!++
      return meddlers.get(number)?.(request, ask) ?? ask(request)
    }
    return channel
  }
  const registry = await Registry.open(b64enc(network.genesis), () => {}, dial)
  return { registry, found: new Found(registry, async (name) => blind(name)), meddlers, asked }
}

type Lie = (answer: Uint8Array, asked: Uint8Array) => Uint8Array | Promise<Uint8Array>

/** A relay of the registry that lies to whoever asks it: it has its own key, so the entries can't tell, and it knows the truth. */
export async function liar(network: Network, relay: number, lie: Lie): Promise<Meddle> {
  const { publicKey, vote } = network.keys[relay]!
  const row = rowId({ key: publicKey })
  const { bytes, secret } = makeStemKey(row, { seed: vote.secret, key: vote.publicKey }, network.now() - 60, network.now() + 86_400)
  const truth = await NamesCaller.connect(network, (relay + 1) % network.relays.length)
  return (request, ask) => {
    const asked = decodeRequest(request)
    if (asked.kind !== 'Stem') return undefined
    if (asked.type === STEM.keys) {
      return ask(request).then((answer) => {
        const reply = decodeResponse(answer) as ResponseOf<'Stem'>
        const keys = decode(stemKeys, reply.body).map((key) => (bytesEq(key.subarray(0, 32), row) ? bytes : key))
        return encodeResponse({ ...reply, body: encode(stemKeys, keys) })
      })
    }
    const { cell } = decode(stampedCell, asked.body)
    if (asked.type !== STEM.call || !bytesEq(rowHeadOf(cell), row.subarray(0, 8))) return undefined
    return (async () => {
      const opened = openCall(secret, cell)
      const answer = await truth.call(relay, decode(query, opened.query))
      const told = await lie(answer as Uint8Array, opened.query)
      return encodeResponse({ kind: 'Stem', version: 1, type: STEM_ANSWER.reply, body: sealAnswer(opened.responseKey, told, opened.class) })
    })()
  }
}
