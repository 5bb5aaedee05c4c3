/** What others need to know of a relay to found a registry of names with it. */
import { mkdir, readdir } from 'node:fs/promises'
import { hex } from '../src/base/bytes.ts'
import { coreInit, randomBytes } from '../src/core/index.ts'
import { limitsFrom } from './config.ts'
import { relayKeys } from './keys.ts'
import { memberLine } from './links/members.ts'
import { lineOf, type RelayOptions } from './relay.ts'

/** A line for the file of the network. The relay may run meanwhile, or have been started never. */
export async function introduce(
  { data = './data', name = 'localhost', port, tls, limits, operator, log = () => {} }: Omit<RelayOptions, 'port'> & { port: number; operator?: string | undefined },
): Promise<string> {
  await coreInit()
  await mkdir(data, { recursive: true, mode: 0o700 })
  const { publicKey, vote } = await relayKeys(data, !(await readdir(data)).length, randomBytes, log)
  const line = lineOf(name, port, tls !== undefined, publicKey)
  const word = operator ?? new URL(line).hostname
  if (!/^[^\s=]+$/.test(word)) throw new Error(`--operator ${word}: one word, without "="`)
  return memberLine({ line, operator: word, voteKey: hex(vote.publicKey), keepMailDays: limitsFrom({ ...limits }).keepMailDays })
}
