/** What a shell proves faster than its page. The library comes with the first payment: it takes some 330 MB. */
import { payRequest } from '../src/registry/money/index.ts'
import { decodeWhole } from '../src/wire/names/index.ts'
import { Refusal, type Methods } from './bridge.ts'

export class Prover {
  proofs = 0
  #started: ReturnType<typeof begin> | undefined

  async prove(request: Uint8Array): Promise<Uint8Array> {
    const prover = await (this.#started ??= begin())
    try {
      const proof = await prover.prove(decodeWhole(payRequest, request))
      this.proofs++
      return proof
    } catch {
      throw new Refusal('witness')
    }
  }

  readonly forDesktop: Methods = { zk_pay_prove: (request: Uint8Array) => this.prove(request), zk_pay_warm: () => {}, zk_pay_hold: () => {} }
  readonly forAndroid: Methods = {
    'ZelnaZk.payProve': async ({ req }: { req: string }) => ({ proof: Buffer.from(await this.prove(new Uint8Array(Buffer.from(req, 'base64')))).toString('base64') }),
    'ZelnaZk.payWarm': () => {}, 'ZelnaZk.payHold': () => {},
  }
}

const begin = async () => (await import('../relay/names/money/prover.fixture.ts')).startProver()
