/** Everything behind the door of names: it begins here, is told of the network here, and ends here. */
import { b64dec } from '../base/base64.ts'
import { sriText } from '../base/verified.ts'
import { Trust } from '../registry/index.ts'
import { nsGatesPoke } from './gates.ts'
import { tellNames } from './now.ts'
import type { NamesRoom, Own } from './types.ts'

const GATES_MS = 1500

const nobody: Own = {
  names: () => [], prepared: () => undefined, nsRegister: async () => ({ err: 'unsupported' }), cancel: async () => ({ err: 'unsupported' }),
  dismiss() {}, wipe() {},
}

/** `file`: where this page keeps the first block of its network, as base64. */
export async function begin(file: string): Promise<NamesRoom> {
  if (!file) throw new Error('this page knows no network of names')
  const trust = Trust.genesis(b64dec((await sriText(file)).trim()))
  const own = nobody
  const tell = (): void => tellNames({ names: own.names(), network: trust.rows.length ? 'behind' : 'none', prepared: own.prepared() })
  const gates = setInterval(nsGatesPoke, GATES_MS)
  tell()
  return {
    ...own,
    resolveName: async () => ({ kind: 'offline', meta: {} }),
    available: async () => 'unknown',
    personOf: () => undefined,
    nameOf: () => undefined,
    like: () => [],
    netMoved: tell,
    wipe() {
      clearInterval(gates)
      own.wipe()
    },
  }
}
