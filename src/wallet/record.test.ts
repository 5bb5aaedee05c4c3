import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import { plugIndexedDB } from '../base/indexed.ts'
import { hex } from '../base/bytes.ts'
import { coreInit } from '../core/index.ts'
import { state } from '../state/state.ts'
import { readRecord, writeRecord, type WalletRecord } from './record.ts'

vi.mock('../vault/index.ts', async (real) => ({ ...(await real<object>()), save() {}, saveAhead: async () => true }))

test('what a wallet holds in one network outlives a page of another one', async () => {
  await coreInit()
  plugIndexedDB(new IDBFactory())
  state.nsVault = {}
  const master = new Uint8Array(32).fill(7)
  const chains = [1, 2].map((byte) => new Uint8Array(32).fill(byte))
  const recordOf = (chain: Uint8Array, g: number, code: string): WalletRecord => ({ v: 1, chain: hex(chain), g, b: '', p: [{ c: code, e: 1 }] })
  const codes = () => chains.map((chain) => (readRecord(chain) as WalletRecord | undefined)?.p?.[0]?.c)
  for (const [at, code, seen] of [[0, 'a', ['a', undefined]], [1, 'b', ['a', 'b']], [1, 'c', ['a', 'c']], [0, 'd', ['d', 'c']]] as const) {
    expect(await writeRecord(recordOf(chains[at]!, 1, code), master, chains[at]!)).toBe(true)
    expect(codes()).toEqual(seen)
  }
  const line = { id: 1, dir: 'out', kind: 'pay', state: 'final', at: 1, v: '5,00', fee: '0,01' } as const
  expect(await writeRecord({ ...recordOf(chains[0]!, 2, 'd'), x: [line] }, master, chains[0]!)).toBe(true)
  state.nsVault.nsW2Hist = false
  expect(await writeRecord(recordOf(chains[1]!, 2, 'c'), master, chains[1]!)).toBe(true)
  expect([codes(), (readRecord(chains[0]!) as WalletRecord).x]).toEqual([['d', 'c'], []])
})
