/**
 * The configuration script: what one deployment differs by. Public values only, each with a meaning when it is absent.
 * The operator's settings come from the environment, under the same names.
 */
import { HEX32 } from '../src/base/bytes.ts'
import { parseSpec } from '../src/net/index.ts'
import type { Checkpoint } from '../src/registry/index.ts'
import { publicHalf, releaseKey } from './release.ts'
import { Plain } from './setting.ts'

const SETTINGS = [
  'ZELNA_TRANSPORT_DEFAULT', 'ZELNA_YGG_RELAYS', 'ZELNA_SITE_URL', 'ZELNA_PUSH_VAPID', 'ZELNA_PUSH_URL',
  // Where a client that reaches no relay may ask for the signed list: addresses separated by blanks.
  'ZELNA_RELAY_FALLBACK_URLS',
] as const

export interface Flags extends Partial<Record<(typeof SETTINGS)[number], string>> {
  /** The main relay's address, and the key that the client pins on first use. */
  ZELNA_RELAY: string
  ZELNA_SERVER_KEY: string
  /** The other relays, a line each. */
  ZELNA_CORE_RELAYS: string
  /** Where the page keeps what it begins to trust the registry of names with. Without it there are no names. */
  ZELNA_NAMES?: string
}

/** What a page knows of the registry of names before it asks anybody. */
export interface KnownNames {
  /** Its first block. */
  genesis: Uint8Array
  /** Where it stood when the page was built. */
  checkpoint?: Checkpoint
}

/** A line each. */
export function namesFile({ genesis, checkpoint }: KnownNames): string {
  const parts = checkpoint ? [genesis, Buffer.concat([checkpoint.point, checkpoint.header, checkpoint.table])] : [genesis]
  return parts.map((part) => `${Buffer.from(part).toString('base64')}\n`).join('')
}

/** From relay lines as the relays print them: `wss://relay.example.org:9099?key=<64 hex digits>`. */
export function flagsFor(lines: readonly string[], environment: NodeJS.ProcessEnv = process.env): Flags {
  const relays = lines.map((line) => {
    const relay = parseSpec(line)
    if (!relay) throw new Plain(`"${line}" is no relay line. A relay prints its own when it starts: wss://host:port?key=…`)
    return relay
  })
  const [main, ...others] = relays
  if (!main) throw new Plain('a page needs the line of at least one relay')
  return {
    ZELNA_RELAY: main.url,
    ZELNA_SERVER_KEY: main.key,
    ZELNA_CORE_RELAYS: others.map(({ spec }) => spec).join('\n'),
    ...Object.fromEntries(SETTINGS.flatMap((name) => (environment[name] ? [[name, environment[name]]] : []))),
  }
}

export function configScript(flags: Partial<Flags>): string {
  return Object.entries(flags).map(([name, value]) => `window.${name} = ${JSON.stringify(value)};\n`).join('')
}

/** Whose signed relay lists and releases the client believes. Without them it believes none. */
export function publisherKeys(environment: NodeJS.ProcessEnv = process.env): { relayList?: string; release?: string } {
  const key = (name: string) => {
    const value = environment[name]?.toLowerCase()
    if (value !== undefined && !HEX32.test(value)) throw new Plain(`${name} is no public key: 64 hex digits`)
    return value
  }
  const signer = releaseKey(environment)
  return { relayList: key('ZELNA_LIST_PUB'), release: signer ? publicHalf(signer) : key('ZELNA_RELEASE_PUB') }
}
