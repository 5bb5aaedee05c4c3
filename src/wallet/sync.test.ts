import { expect, test } from 'vitest'
import type { Chain } from '../names/index.ts'
import { Refusal } from '../registry/index.ts'
import { encode } from '../wire/index.ts'
import { BLOCK, gridAnswer, HEADER_SIZE, type Header } from '../wire/names/index.ts'
import { follow, newestPoint, type GridPoint } from './sync.ts'

const point = { id: new Uint8Array(32), height: 9, notesSize: 0 } as unknown as GridPoint

/** Three relays that answer one after the other; what their tiles are worth. */
async function syncWith(...tiles: ('true' | 'bent' | Error)[]) {
  const banned: string[] = []
  let asked = -1
  const failure = await follow({
    road: { call: async (_query, how) => ({ answer: new Uint8Array(0), from: how?.to ?? `relay ${++asked}` }) },
    chain: { ban: (relay) => void banned.push(relay) },
  }, {
    checked: async () => ({ notes: 0, height: 0 }), next: async () => 0, rollback: async () => {}, check: async () => tiles[asked] === 'true',
    take: async () => {
      const tile = tiles[asked]
      if (tile instanceof Error) throw tile
      return 0
    },
  } as unknown as Parameters<typeof follow>[1], point)
  return { failure, banned }
}

test('the first look at money in a new week learns who signs by now', async () => {
  let week = 1
  const block = { flags: BLOCK.grid, height: 5 } as Header
  const point = await newestPoint({
    road: { call: async () => ({ answer: encode(gridAnswer, { set: undefined, header: new Uint8Array(HEADER_SIZE), certificate: new Uint8Array(0) }), from: '' }) },
    chain: {
      trust: { head: () => {
        if (week < 2) throw new Refusal('grid', 'Week', 2)
        return { block, id: new Uint8Array(32) }
      } } as unknown as Chain['trust'],
      prove: async () => ++week === 2,
    },
  }, 0)
  expect(point.height).toBe(5)
})

test('a relay whose logs of money do not hold is left out for the day, one that is busy or holds too much is not', async () => {
  expect(await syncWith('bent', new Error('tiles:Size'), 'true')).toEqual({ failure: undefined, banned: ['relay 0', 'relay 1'] })
  expect(await syncWith(new Error('tiles:Refused:2'), new Error('tiles:Cap'), 'bent')).toEqual({ failure: 'cap', banned: ['relay 2'] })
})
