import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hex } from '../../src/base/bytes.ts'
import { grind } from '../../src/core/binding.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { hourOf, LEAST_REQUEST_BITS, requestId, requestKeys, rowId, sealDrain } from '../../src/registry/index.ts'
import { requestWork } from '../../src/registry/requests.ts'
import { decode, encode } from '../../src/wire/index.ts'
import { drainAnswer, query, type Query } from '../../src/wire/names/index.ts'
import { NoRoom } from '../links/goods.ts'
import { Homes } from '../links/homes.ts'
import { Outbox } from '../links/outbox.ts'
import { Store } from '../store.ts'
import type { Peers } from './peers.ts'
import { Requests } from './requests.ts'

const NO_HOLD = { kind: 0, a: 0, b: 0 } as const

test('nobody hides what waits for an owner: neither by letting go of it in a queue of his own, nor behind cheaper requests', async () => {
  await coreInit()
  const folder = await mkdtemp(join(tmpdir(), 'zelna-requests-'))
  const store = await Store.open(folder)
  try {
    const [relayKey, now] = [randomBytes(32), Math.floor(Date.now() / 1000)]
    let off = 0
    const payers: unknown[] = []
    const homes = new Homes(relayKey)
    const requests = await Requests.open({
      relayKey, store, homes, outbox: new Outbox(store, '>', homes, Date.now, Math.random), peers: {} as Peers, seed: 1, storedBytes: 1e9,
      now: () => now + off, chance: Math.random, hasRoom: (_, payer) => payers.push(payer) > 0,
    })
    const [anna, mallory] = [1, 2].map(() => requestKeys(randomBytes(32), { bits: LEAST_REQUEST_BITS, notAfter: now + 1e6 })) as [ReturnType<typeof requestKeys>, ReturnType<typeof requestKeys>]
    let laid: Uint8Array = randomBytes(0)
    const lay = async (bits: number) => {
      const request: Extract<Query, { kind: 'Request' }> = {
        kind: 'Request', queue: anna.queue, hour: hourOf(now), work: 0, agreement: randomBytes(32), kem: randomBytes(1088), sealed: randomBytes(5648),
      }
      const bytes = encode(query, { ...request, work: grind(requestWork(request), bits, 0, 2 ** 30)! })
      expect(await requests.bring(decode(query, bytes) as typeof request, bytes, NO_HOLD)).toBe(true)
      laid = bytes
      return requestId(bytes)
    }
    const shown = async (by: typeof anna, done: Uint8Array[] = []) => {
      const drain = decode(query, encode(query, sealDrain(by, rowId({ key: relayKey }), now, LEAST_REQUEST_BITS, done)))
      return decode(drainAnswer, await requests.drain(drain as Extract<Query, { kind: 'Drain' }>)).requests.map(({ id }) => hex(id))
    }
    const cheap = []
    for (let i = 0; i < 8; i++) cheap.push(await lay(LEAST_REQUEST_BITS))
    const honest = await lay(LEAST_REQUEST_BITS + 4)
    await shown(mallory, cheap)
    const before = await shown(anna)
    expect(before).toHaveLength(8)
    expect(before).toContain(hex(honest))
    expect(await shown(anna, [honest])).toEqual(expect.arrayContaining(cheap.map(hex)))
    // Whoever makes up queues pays for the record that each of them leaves.
    const entry = { takes: () => true }
    payers.length = 0
    const fresh = requestKeys(randomBytes(32), { bits: LEAST_REQUEST_BITS + 1, notAfter: now + 1e6 })
    const asks = decode(query, encode(query, sealDrain(fresh, rowId({ key: relayKey }), now, LEAST_REQUEST_BITS + 1, [])))
    await requests.drain(asks as Extract<Query, { kind: 'Drain' }>, entry)
    expect(payers).toEqual([entry])
    // Other relays offer it again once this clock is set.
    for (const days of [-5, 365]) {
      off = days * 86_400
      await expect(requests.goods.request.take(laid, relayKey)).rejects.toThrow(NoRoom)
    }
  } finally {
    await store.close()
    await rm(folder, { recursive: true })
  }
})
