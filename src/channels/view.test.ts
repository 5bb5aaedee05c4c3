import { beforeEach, expect, it } from 'vitest'
import { relays, type RelayEntry } from '../net/index.ts'
import { feedRpcOne } from './view.ts'

const asked: string[] = []
const relay = (name: string, answer: 'out of reach' | 'silent' | Uint8Array): RelayEntry => ({
  anonCh: {
    ready: () => answer !== 'out of reach',
    async rpc() {
      asked.push(name)
      if (answer === 'silent') throw new Error('timeout')
      return answer
    },
  },
} as unknown as RelayEntry)
beforeEach(() => {
  relays.length = asked.length = 0
})

it('asks one relay after the other until one answers, and no more', async () => {
  const reply = Uint8Array.of(7)
  relays.push(relay('a', 'out of reach'), relay('b', 'silent'), relay('c', reply), relay('d', reply))
  expect([await feedRpcOne(new Uint8Array(1)), asked]).toEqual([reply, ['b', 'c']])
  relays.length = 2
  expect(await feedRpcOne(new Uint8Array(1))).toBeNull()
})
