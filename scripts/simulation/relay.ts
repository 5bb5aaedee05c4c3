/** The relays of a simulation, and the file by which they begin to keep names and money together. */
import { relayKeys } from '../../relay/keys.ts'
import { gConcat } from '../../src/base/bytes.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { V, writeGenesis } from '../../src/registry/index.ts'
import { publicAddress, writeCode } from '../../src/registry/money/index.ts'
import { encode } from '../../src/wire/index.ts'
import { n64 } from '../../src/wire/names/index.ts'
import { LIGHT } from './registry/light.ts'

export { startRelay } from '../../relay/index.ts'

/** So much money is behind each voucher. */
export const VOUCHER = 100

/** `folders`: of relays that run, each with an operator of its own. Gives what the registry begins with, and that many vouchers. */
export async function found(folders: readonly string[], now: number, many: number): Promise<{ genesis: Uint8Array; vouchers: string[] }> {
  await coreInit()
  const stations = await Promise.all(folders.map(async (folder, i) => {
    const { publicKey, vote } = await relayKeys(folder, false, randomBytes, () => {})
    return { key: publicKey, voteKey: vote.publicKey, operator: `${i}`, host: `r${i}.test`, port: 80, keepMailDays: 30 }
  }))
  const seeds = Array.from({ length: many }, () => randomBytes(32))
  const grants = seeds.map((seed) => gConcat(encode(n64, 1), encode(n64, VOUCHER * V), publicAddress(seed).address))
  return { genesis: writeGenesis({ now, work: [LIGHT, LIGHT], gridS: 60, grants, stations }), vouchers: seeds.map((seed) => writeCode('B', { seed, v: VOUCHER * V })) }
}
