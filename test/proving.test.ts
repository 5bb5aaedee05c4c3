// @module-tag long
/** A payment is proved by the thread that the page starts, under the page's own policy, and relays accept it. */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { checker } from '../relay/names/money/checker.ts'
import { provingThread } from '../scripts/proving.ts'
import { coreInit } from '../src/core/index.ts'
import { address, bytesOf, commitment, node, nullifier, numberOf, owner, payRequest } from '../src/registry/money/index.ts'
import { encode } from '../src/wire/index.ts'
import { openChromium } from './chromium.ts'

const POLICY = "default-src 'self'; script-src 'self' 'wasm-unsafe-eval'; worker-src 'self' blob:; connect-src 'self' blob:"

test('a browser proves a payment, and relays take it', async () => {
  await coreInit()
  const thread = await provingThread(fileURLToPath(new URL('../src/wallet/prover/prover.worker.ts', import.meta.url)))
  const server = createServer(({ url }, response) => {
    response.setHeader('content-security-policy', POLICY)
    response.setHeader('content-type', url === '/thread.js' ? 'text/javascript' : 'text/html')
    response.end(url === '/thread.js' ? thread : '<!doctype html><title>Zelna</title>')
  })
  await new Promise<void>((done) => { server.listen(0, '127.0.0.1', done) })
  const profile = mkdtempSync(join(tmpdir(), 'zelna-proving-'))
  const browser = await openChromium(profile)
  try {
    const page = await browser.context.newPage()
    await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)

    // The only note of the log: 42 V.
    const [nk, rho, v] = [101n, 201n, 42_000_000n]
    const path: bigint[] = [0n]
    while (path.length < 32) path.push(node(path.at(-1)!, path.at(-1)!))
    const root = path.reduce((above, beside) => node(above, beside), commitment(v, address(owner(nk), rho)))
    const made = [{ v: 25_000_000, to: 301n }, { v: 16_990_000, to: 302n }]
    const [made1, made2] = made.map((one) => ({ v: one.v, address: bytesOf(one.to) }))
    const request = encode(payRequest, {
      version: undefined, net: 1, root: bytesOf(root), ctx: bytesOf(777n), out: 10_000,
      spent1: { v: Number(v), nk: bytesOf(nk), rho: bytesOf(rho), index: 0, isReal: true, path: new Uint8Array(path.flatMap((one) => [...bytesOf(one)])) },
      spent2: { v: 0, nk: bytesOf(5n), rho: bytesOf(6n), index: 0, isReal: false, path: new Uint8Array(1024) },
      made1: made1!, made2: made2!,
    })
    const answer = await page.evaluate(async (bytes) => {
      const url = URL.createObjectURL(new Blob([await (await fetch('/thread.js')).text()], { type: 'text/javascript' }))
      const worker = new Worker(url, { type: 'module' })
      return new Promise<{ proof?: number[]; msg?: string }>((resolve) => {
        worker.onerror = (event) => resolve({ msg: event.message || 'the thread did not start' })
        worker.onmessage = ({ data }: MessageEvent<{ ev?: string; proof?: Uint8Array; msg?: string }>) => {
          if (!data.ev) resolve(data.proof ? { proof: [...data.proof] } : { msg: data.msg ?? 'no proof' })
        }
        worker.postMessage({ id: 1, op: 'payProve', req: new Uint8Array(bytes) })
      })
    }, [...request])
    expect(answer.msg).toBeUndefined()

    const input = [
      root, nullifier(nk, rho, 1n << 32n), nullifier(5n, 6n, 0n), ...made.map((one) => commitment(BigInt(one.v), one.to)), 10_000n, numberOf(bytesOf(777n)),
    ]
    expect(await checker.check(Uint8Array.from(answer.proof!), input)).toBe(true)
  } finally {
    await browser.close()
    server.close()
    rmSync(profile, { recursive: true, force: true })
  }
})
