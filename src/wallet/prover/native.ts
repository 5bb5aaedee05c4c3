/**
 * The prover of a shell: the same proofs, in a fifth of the time. What it cannot do just now the page's own thread does, unless the
 * request itself is at fault.
 */
import { b64dec, b64enc } from '../../base/base64.ts'
import { messageOf } from '../../base/errors.ts'
import { shell, shellOffers, type ShellError } from '../../base/shell.ts'
import { NET } from '../../registry/index.ts'
import { ProofError, type Prover, type Progress } from './prover.ts'

export type Proving = Pick<Prover, 'payProve' | 'payWarm' | 'hold' | 'eta' | 'close'>

const VERSION = 2
const FIRST_PROOF_MS = 6000
const PROGRESS_MS = 250
/** The page's thread would refuse it as well. */
const FINAL = ['bad', 'witness']

interface Bridge {
  version(): Promise<unknown>
  prove(request: Uint8Array): Promise<Uint8Array>
  warm(): Promise<unknown>
  hold(on: boolean): Promise<unknown>
}

function bridge(): Bridge | undefined {
  const call = (method: string, args?: object): Promise<never> => shell()!.call(method, args) as Promise<never>
  if (shellOffers('ZelnaZk.payProve')) {
    return {
      version: () => call('ZelnaZk.abi').then((told: { v?: unknown } | undefined) => told?.v),
      prove: (request) => call('ZelnaZk.payProve', { net: NET, req: b64enc(request) }).then(({ proof }: { proof: string }) => b64dec(proof)),
      warm: () => call('ZelnaZk.payWarm', { net: NET }), hold: (on) => call('ZelnaZk.payHold', { on }),
    }
  }
  return shellOffers('zk_pay_prove') ? {
    version: () => call('zk_abi'), prove: (request) => call('zk_pay_prove', request), warm: () => call('zk_pay_warm', { net: NET }),
    hold: (on) => call('zk_pay_hold', { on }),
  } : undefined
}

/** `own`: the thread of the page, alone where there is no shell that proves. */
export function besideShell(own: Proving): Proving {
  const native = bridge()
  if (!native) return own
  const closing = new AbortController()
  let usable = native.version().then((version) => version === VERSION, () => false)
  let usualMs = FIRST_PROOF_MS
  let isUsed = true
  let isHeld = false
  void usable.then((is) => void (isUsed = is))
  /** In the order in which the wallet asked. */
  let last: Promise<unknown> = usable
  const inTurn = (step: (isUsable: boolean) => unknown): Promise<void> =>
    (last = last.then(async () => step(await usable)).catch(() => {})) as Promise<void>

  async function prove(request: Uint8Array, signal: AbortSignal, onProgress?: (progress: Progress) => void): Promise<Uint8Array> {
    const begun = performance.now()
    const report = (): void => {
      const elapsed = performance.now() - begun
      onProgress?.({ phase: 'prove', p: Math.min(0.99, elapsed / usualMs), etaMs: Math.max(0, Math.round(usualMs - elapsed)) })
    }
    report()
    const timer = setInterval(report, PROGRESS_MS)
    try {
      // What the shell has begun it ends by itself; nobody waits for it any more.
      const proof = await new Promise<Uint8Array>((resolve, reject) => {
        const stop = (): void => reject(new ProofError('abort', 'cancelled'))
        if (signal.aborted) return stop()
        signal.addEventListener('abort', stop, { once: true })
        native!.prove(request).then(resolve, reject).finally(() => signal.removeEventListener('abort', stop))
      })
      usualMs = performance.now() - begun
      onProgress?.({ phase: 'done', p: 1, etaMs: 0 })
      return proof
    } finally {
      clearInterval(timer)
    }
  }

  return {
    async payProve(request, { signal, onProgress } = {}) {
      if (await usable) {
        const copy = request.slice()
        try {
          const proof = await prove(copy, AbortSignal.any([closing.signal, ...(signal ? [signal] : [])]), onProgress)
          request.fill(0)
          return proof
        } catch (error) {
          const { code = 'unsupported' } = error as ShellError
          if (code === 'abort' || FINAL.includes(code)) {
            request.fill(0)
            throw error instanceof ProofError ? error : new ProofError(code as 'bad' | 'witness', `native: ${messageOf(error)}`)
          }
          if (code === 'unsupported') usable = Promise.resolve(isUsed = false)
          // Its circuit goes before the page loads one of its own: a device has no room for both.
          if (isHeld) await native.hold(false).catch(() => {})
        } finally {
          copy.fill(0)
        }
      }
      return own.payProve(request, { ...(signal && { signal }), ...(onProgress && { onProgress }) })
    },
    payWarm: () => inTurn((isUsable) => (isUsable ? native.warm() : own.payWarm())),
    hold(on) {
      isHeld = on
      void inTurn((isUsable) => {
        if (isUsable) return native.hold(on)
        own.hold(on)
      })
      // A thread that helped out ends too.
      if (!on) own.hold(false)
    },
    eta: () => (isUsed ? Math.round(usualMs) : own.eta()),
    close() {
      closing.abort()
      if (isHeld) native.hold(false).catch(() => {})
      own.close()
    },
  }
}
