/**
 * Boxes that somebody's phone listens to while the client on it is closed. It hears at once of whatever is laid there. Most of
 * what it names are decoys, and which deposits ring is for the phone to know.
 */
import { setImmediate } from 'node:timers/promises'
import { bytesEq } from '../src/base/bytes.ts'
import { ed25519Verify, sha256 } from '../src/core/index.ts'
import { BOX_SIZE, boxOf, mailId, queueId, watchStatement, type RequestOf, type Response } from '../src/wire/index.ts'
import type { Client } from './client.ts'
import type { Handlers } from './handlers.ts'
import { traceOf } from './links/followers.ts'
import { refusal } from './refusal.ts'

/** A list brings hundreds of signatures; between so many of them others have their turn. */
const CHECKS_AT_ONCE = 16
const TAIL = 16

interface List {
  client: Client
  /** One id after the other. */
  boxes: Uint8Array
}

export class Watches {
  private readonly lists = new Map<Client, List>()
  /** In whose list a box stands. The newest counts: an older one is that of a socket whose end has not shown yet. */
  private readonly listed = new Map<number, List>()

  /** `seek` asks other relays for what comes to a box. */
  constructor(private readonly relayKey: Uint8Array, private readonly seek: (box: Uint8Array) => void, private readonly chance = Math.random) {}

  readonly handlers: Handlers<'Watch'> = {
    Watch: {
      only: 'anonymous',
      price: ({ entries }) => ({ 'signature check': entries.length }),
      answer: (request, client) => this.watch(request, client),
    },
  }

  /** Something new lies in the box that the envelope names. */
  ring(envelope: Uint8Array): void {
    const box = boxOf(envelope)
    const list = this.listed.get(traceOf(box))
    if (!list) return
    const index = [...idsIn(list)].findIndex((id) => bytesEq(id, box))
    if (index >= 0) list.client.push({ kind: 'WatchHit', index, tail: envelope.slice(-TAIL) })
  }

  /** Other relays forget after a while who reads what. In no order, or they would see which boxes belong to one phone. */
  seekAgain(): void {
    const boxes = [...this.lists.values()].flatMap((list) => [...idsIn(list)])
    for (let left = boxes.length; left > 0; left--) {
      const at = Math.floor(this.chance() * left)
      this.seek(boxes[at]!)
      boxes[at] = boxes[left - 1]!
    }
  }

  private async watch({ entries }: RequestOf<'Watch'>, client: Client): Promise<Response> {
    if (!this.lists.has(client)) {
      this.lists.set(client, { client, boxes: new Uint8Array(0) })
      client.onEnd(() => {
        this.unlist(client)
        this.lists.delete(client)
      })
    }
    const boxes = new Uint8Array(entries.length * BOX_SIZE)
    for (const [i, { queue, key, signature }] of entries.entries()) {
      if (i % CHECKS_AT_ONCE === CHECKS_AT_ONCE - 1) await setImmediate()
      if (!ed25519Verify(key, signature, watchStatement(queue, key, this.relayKey))) return refusal('signature does not fit')
      boxes.set((queue ? queueId : mailId)(key, sha256), i * BOX_SIZE)
    }
    // It may have left meanwhile.
    if (this.lists.has(client)) {
      this.unlist(client)
      const list = { client, boxes }
      this.lists.set(client, list)
      for (const box of idsIn(list)) {
        this.listed.set(traceOf(box), list)
        this.seek(box)
      }
    }
    return { kind: 'Ok' }
  }

  private unlist(client: Client): void {
    const list = this.lists.get(client)
    if (list) for (const box of idsIn(list)) if (this.listed.get(traceOf(box)) === list) this.listed.delete(traceOf(box))
  }
}

function* idsIn({ boxes }: List): Generator<Uint8Array> {
  for (let at = 0; at < boxes.length; at += BOX_SIZE) yield boxes.subarray(at, at + BOX_SIZE)
}
