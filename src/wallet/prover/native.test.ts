import { afterEach, expect, test, vi } from 'vitest'
import { besideShell, type Proving } from './native.ts'

const refusals = new Map<string, string>()
const asked: string[] = []
function shellWith(version = 2): void {
  vi.stubGlobal('zelnaShell', {
    platform: 'desktop', methods: ['zk_pay_prove'],
    async call(method: string, args: object) {
      asked.push(method)
      const code = refusals.get(method)
      if (code) throw Object.assign(new Error(code), { code })
      return method === 'zk_abi' ? version : method === 'zk_pay_prove' ? Uint8Array.of(7, ...(args as Uint8Array)) : undefined
    },
  })
}
const own: Proving = {
  payProve: async (request) => {
    const proof = Uint8Array.of(1, ...request)
    request.fill(0)
    return proof
  },
  payWarm: async () => {}, hold: (on) => void asked.push(`own hold ${on}`), eta: () => 20_000, close() {},
}
afterEach(() => {
  vi.unstubAllGlobals()
  refusals.clear()
  asked.length = 0
})

test('a shell proves where it can, the page where it cannot, and nobody what is wrong; the request never stays', async () => {
  shellWith()
  const prover = besideShell(own)
  const prove = async () => {
    const request = Uint8Array.of(2, 1, 9)
    const made = await prover.payProve(request).then((proof) => [...proof], (error: { code: string }) => error.code)
    expect([...request]).toEqual([0, 0, 0])
    return made
  }
  expect([await prove(), prover.eta() < 1000]).toEqual([[7, 2, 1, 9], true])
  refusals.set('zk_pay_prove', 'witness')
  expect(await prove()).toBe('witness')
  refusals.set('zk_pay_prove', 'oom')
  prover.hold(true)
  await prover.payWarm()
  expect(await prove()).toEqual([1, 2, 1, 9])
  // Its circuit went first.
  expect(asked.slice(-2)).toEqual(['zk_pay_prove', 'zk_pay_hold'])
  refusals.set('zk_pay_prove', 'unsupported')
  await prove()
  asked.length = 0
  expect([await prove(), asked, prover.eta()]).toEqual([[1, 2, 1, 9], [], 20_000])
  const stopped = new AbortController()
  stopped.abort()
  refusals.clear()
  await expect(besideShell(own).payProve(new Uint8Array(3), { signal: stopped.signal })).rejects.toMatchObject({ code: 'abort' })
})

test('a shell of another time, and a browser, leave it to the page', async () => {
  expect(besideShell(own)).toBe(own)
  shellWith(1)
  expect([...await besideShell(own).payProve(Uint8Array.of(5))]).toEqual([1, 5])
})
