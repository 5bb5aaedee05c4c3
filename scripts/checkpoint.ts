/**
 * Where a registry of names stands now, proven as clients prove it. Every build brings it along: who signs changes each week,
 * and nobody believes signers of half a year ago.
 */
import { sleep, withTimeout } from '../src/base/time.ts'
import { coreInit } from '../src/core/index.ts'
import { NET, readGenesis, Trust, weekOf } from '../src/registry/index.ts'
import { decode, encode } from '../src/wire/index.ts'
import { directoryQuestion, header, OPEN, signersQuestion, turnAnswer, WRAP } from '../src/wire/names/index.ts'
import { Caller, dial, keyOf } from '../relay/caller.ts'
import type { KnownNames } from './flags.ts'
import { Plain } from './setting.ts'

const YOUNG_S = 28 * 86_400
const ANSWER_MS = 10_000
/** Relays that were started a moment ago have yet to open what they keep. */
const PATIENCE_MS = 15_000

/** What a page is built with. Fails where its relays show nothing, unless the registry is young enough to begin at its beginning. */
export async function knownNames(
  genesis: Uint8Array, lines: readonly string[], now = () => Date.now() / 1000, patienceMs = PATIENCE_MS,
): Promise<KnownNames> {
  await coreInit()
  const isYoung = now() - readGenesis(genesis).file.slot < YOUNG_S
  for (const until = Date.now() + patienceMs; ; await sleep(500)) {
    const found = await Promise.all(lines.map((line) => standingAt(line, genesis, now()).catch(() => undefined)))
    const newest = found.flatMap((trust) => trust ?? []).sort((a, b) => b.pin.height - a.pin.height)[0]
    if (newest?.pin.height) return { genesis, checkpoint: newest.checkpoint() }
    if (isYoung) return { genesis }
    if (Date.now() > until) {
      throw new Plain('None of these relays shows where the registry of names stands, which a page has to know. Do they run, with this very genesis file?')
    }
  }
}

async function standingAt(line: string, genesis: Uint8Array, now: number): Promise<Trust | undefined> {
  const socket = dial(line)
  try {
    return await withTimeout(walk(await Caller.connect(socket, keyOf(line)), Trust.genesis(genesis), now), ANSWER_MS, 'relay')
  } finally {
    socket.close()
  }
}

/** From table to table, and to the newest block that the last one signed. */
async function walk(caller: Caller, trust: Trust, now: number): Promise<Trust | undefined> {
  const ask = async (type: number, body: Uint8Array): Promise<Uint8Array | undefined> => {
    const answer = await caller.ask({ kind: 'Names', version: WRAP, type, body })
    return answer.kind === 'Names' && answer.type !== OPEN.refusal ? answer.body : undefined
  }
  const begin = { version: undefined, net: NET }
  await caller.ask({ kind: 'Hello', anonymous: true })
  while (trust.week < weekOf(now)) {
    const turn = await ask(OPEN.signers, encode(signersQuestion, { ...begin, form: 3, week: trust.week }))
    if (!turn) break
    // At its own time: weeks that passed since do not count against it here.
    trust.turn(turn, decode(header, decode(turnAnswer, turn).header).slot)
  }
  const head = await ask(OPEN.directory, encode(directoryQuestion, { ...begin, what: { kind: 'Head' } }))
  if (!head) return undefined
  trust.newest(head, now)
  return trust
}
