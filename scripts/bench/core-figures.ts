/** What the crypto core costs, each figure beside one to judge it by. Runs in Node and in a page alike. */
import { deriveArgon2id } from '../../src/core/argon2.ts'
import {
  aeadOpen, aeadSeal, argon2idInPlace, ed25519Public, ed25519Sign, kemDecapsulate, kemEncapsulate, kemPublic, randomBytes, x25519, x25519Public,
} from '../../src/core/binding.ts'
import * as core from '../../src/core/index.ts'
import { decodeRequest, encodeResponse } from '../../src/wire/index.ts'

/**
 * Times the crypto core and pairs each result with a reference cost, so that it can be read as a
 * ratio on whatever machine it ran. `figures` starts the core before anything calls into it, then
 * runs the four groups strictly one after another, so none competes with another for the
 * processor. Each group makes its keys and sessions outside the timed stretch and hands back
 * finished figures.
 */
export interface Figure {
  name: string
  ms: number
  beside: string
  besideMs: number
}

/** The median of so many runs, each of `times` calls, so that a busy machine shifts all figures alike. */
function median(runs: number, times: number, work: () => void): number {
  // Each run gives the mean of its calls, and the median is taken over the runs, so one disturbed
  // run does not move the result.
  const taken = Array.from({ length: runs }, () => {
    const start = performance.now()
    for (let i = 0; i < times; i++) work()
    return (performance.now() - start) / times
  })
  // The comparator matters, since a plain `sort` would order the numbers as text. Nine runs give
  // index 4, the fifth value, and a single run gives itself.
  return taken.sort((a, b) => a - b)[runs >> 1]!
}

/**
 * Awaits each call before it starts the next. The synchronous `median` would time only how long it
 * takes to create the promises.
 */
async function medianAwaited(runs: number, times: number, work: () => Promise<unknown>): Promise<number> {
  const taken: number[] = []
  for (let run = 0; run < runs; run++) {
    const start = performance.now()
    for (let i = 0; i < times; i++) await work()
    taken.push((performance.now() - start) / times)
  }
  return taken.sort((a, b) => a - b)[runs >> 1]!
}

/**
 * Passed where a call has nothing to give; as `pq` it yields the classical text.
 */
const NONE = new Uint8Array(0)
const NOW = Date.now()

/** Two accounts with a session each way round. */
function introduce(a: Uint8Array, b: Uint8Array) {
  const { initial, message, session } = core.session_initiate(a, core.account_sign(b), core.account_bundle(b), new Uint8Array(128))
  // Accepts the very handshake made above, so the two sessions belong together: what `session`
  // seals, `answer` can open.
  return { session, answer: core.session_accept(b, initial, message).session }
}

/** One text as the client seals it, and as its reader opens it. */
function frames(): Figure[] {
  core.set_delivery_v2(true)
  const [a, b] = [core.account_new(), core.account_new()]
  const [aSign, bSign] = [core.account_sign(a), core.account_sign(b)]
  // Needed only for its `peer_dh` and `peer_pq`, which the measured texts are addressed with.
  const first = core.send_initiate_queue_ext(
    a, bSign, core.account_bundle(b), new Uint8Array(16), new Uint8Array(16), false, new Uint8Array(128), NONE, NONE, 1, false,
  )
  const text = new Uint8Array(256)
  const dh = first.peer_dh

  const measure = (pq: Uint8Array): number => {
    // Sessions of its own for each measurement, so the hybrid figure does not go on from the state
    // that the classical one left.
    let { session, answer } = introduce(a, b)
    let counter = 0n
    return median(9, 40, () => {
      // The counter goes up with every text: nine runs of 40 calls use 0 to 359.
      const sent = core.send_message_ext(session, bSign, dh, aSign, text, counter++, pq, 1, NOW, NOW, 0, NONE, false, NONE)
      // No relay takes part: the deposit is turned straight into an answer. That conversion is
      // inside the timed stretch too.
      const fetched = core.mail2_fetch(asAnswer(sent.request))
      const opened = core.session_decrypt(answer, core.env_message(b, fetched.get(0)!).message)
      ;[session, answer] = [sent.session, opened.session]
      // The results are released by hand, and only after the next sessions have been read from
      // them.
      for (const result of [sent, fetched, opened]) result.free()
    })
  }

  const [secret, nonce, seed] = [randomBytes(32), new Uint8Array(12), randomBytes(64)]
  const [point, signKey, kemKey] = [x25519Public(secret), ed25519Public(secret), kemPublic(seed)]
  const { ciphertext } = kemEncapsulate(kemKey)
  const sealed = aeadSeal(secret, nonce, text)
  const agreed = median(9, 40, () => {
    // Sealing: an ephemeral key, the agreement, the frame and its seal, the mailbox key and its signature. Then opening.
    x25519Public(secret)
    x25519(secret, point)
    aeadSeal(secret, nonce, text)
    aeadSeal(secret, nonce, text)
    ed25519Public(secret)
    ed25519Sign(secret, signKey, text)
    x25519(secret, point)
    aeadOpen(secret, nonce, sealed)
    aeadOpen(secret, nonce, sealed)
  })
  // What a hybrid text needs on top, one encapsulation and one decapsulation. It is added to the
  // classical sum for the second reference.
  const encapsulated = median(9, 40, () => {
    kemEncapsulate(kemKey)
    kemDecapsulate(seed, ciphertext)
  })
  return [
    { name: 'a text sealed and opened, classical', ms: measure(NONE), beside: 'its primitives', besideMs: agreed },
    { name: 'a text sealed and opened, hybrid', ms: measure(first.peer_pq), beside: 'its primitives', besideMs: agreed + encapsulated },
  ]
}

/** A relay's answer that hands out what a deposit has laid down. */
function asAnswer(deposit: Uint8Array): Uint8Array {
  const request = decodeRequest(deposit)
  // Besides stopping on the wrong kind of request, these checks narrow the type, without which
  // `envelope` could not be read below.
  if (request.kind !== 'Mail' || request.mail.kind !== 'Deposit') throw new Error('no deposit')
  return encodeResponse({ kind: 'Mail', mail: { kind: 'Fetched', keepDays: 30, left: false, envelopes: [request.mail.envelope] } })
}

/** Every request of one tick, for three relays. */
function polls(): Figure[] {
  const [me, peer] = [core.account_new(), core.account_new()]
  const [mySign, peerSign] = [core.account_sign(me), core.account_sign(peer)]
  const relays = [1, 2, 3].map((byte) => new Uint8Array(32).fill(byte))
  const decoys = core.fetch_decoy_key(me)
  // Fifty separate handshakes between the same two accounts take the place of 50 contacts.
  const acquaint = () => Array.from({ length: 50 }, () => introduce(peer, me).answer)

  const tick = (sessions: Uint8Array[]): void => {
    for (let request = 0; request < 4; request++) {
      const plan = new core.MultiFetch()
      // Four requests of 13 make 52 places for 50 sessions, so the last request, which starts at
      // 39, wraps round and takes sessions 0 and 1 again.
      for (let i = 0; i < 13; i++) plan.add_many(sessions[(request * 13 + i) % 50]!, peerSign, mySign, [0], i)
      // Decoys fill the plan up to 18 entries: with 13 in it, 5 are added. Their start index moves
      // on by 18 a request, so the third begins at 36 + 13 = 49.
      plan.add_decoys(decoys, request * 18 + plan.len, 18 - plan.len)
      plan.mix()
      // One mixed plan serves all three relays, which makes 4 × 3 = 12 requests a tick.
      for (const relay of relays) plan.request2(relay, 2043)
      plan.free()
    }
  }
  const cold: number[] = []
  let sessions = acquaint()
  // The sessions are replaced after each round, outside the timing, so each of the five ticks
  // meets sessions that no tick has used. The last replacement also leaves new ones for the
  // repeated measurement: its first call is still cold, but touches only one of nine runs.
  for (let i = 0; i < 5; i++, sessions = acquaint()) {
    const start = performance.now()
    tick(sessions)
    cold.push(performance.now() - start)
  }
  const seed = randomBytes(32)
  const key = ed25519Public(seed)
  // The unit for both references: 50 keys and 150 signatures are reckoned as 200 signatures.
  const proof = median(9, 40, () => ed25519Sign(seed, key, key))
  return [
    {
      name: 'a poll tick for 50 contacts and 3 relays, new mailboxes', ms: cold.sort((a, b) => a - b)[2]!,
      beside: '50 keys and 150 signatures', besideMs: 200 * proof,
    },
    { name: 'the same again', ms: median(9, 3, () => tick(sessions)), beside: 'one signature', besideMs: proof },
  ]
}

async function localSeals(): Promise<Figure[]> {
  const key = randomBytes(32)
  // Imported once and ahead of the timing, so the platform's figure holds the encryption alone.
  const platformKey = await crypto.subtle.importKey('raw', key as Uint8Array<ArrayBuffer>, 'AES-GCM', false, ['encrypt'])
  const figures: Figure[] = []
  // Large pieces get fewer calls: 40 of 48 KiB come to just under 2 MiB a run, 4 of 1 MiB to 4
  // MiB.
  for (const [name, length, times] of [['48 KiB', 49_152, 40], ['1 MiB', 2 ** 20, 4]] as const) {
    const data = new Uint8Array(length)
    figures.push({
      name: `${name} sealed`, ms: median(9, times, () => core.seal_local(key, data)), beside: "the platform's AES-GCM",
      besideMs: await medianAwaited(9, times, () => crypto.subtle.encrypt({ name: 'AES-GCM', iv: new Uint8Array(12) }, platformKey, data)),
    })
  }
  return figures
}

const PROFILES = [
  ['an unlock', 262_144, 1], ['a picture code', 65_536, 3], ['an old record', 19_456, 2], ['a backup, desktop', 786_432, 1],
  ['a backup, phone', 262_144, 4],
] as const

/** As the thread for derivations does it, beside the way that leaves the page its memory. */
function derivations(): Figure[] {
  const [password, salt] = [new Uint8Array(10), new Uint8Array(16)]
  // Memory times passes decides the number of runs. The unlock comes to 262,144 and runs three
  // times; the phone's backup, 262,144 × 4 = 1,048,576, runs once.
  return PROFILES.map(([name, memoryKiB, passes]) => {
    // The heavy ones once: they take seconds.
    const runs = memoryKiB * passes > 300_000 ? 1 : 3
    return {
      name: `the key of ${name}`,
      ms: median(runs, 1, () => void argon2idInPlace(password, salt, memoryKiB, passes)),
      beside: "on the page's own thread",
      besideMs: median(runs, 1, () => void deriveArgon2id({ password, salt, memoryKiB, passes, lanes: 1 })),
    }
  })
}

export async function figures(): Promise<Figure[]> {
  await core.coreInit()
  return [...frames(), ...polls(), ...await localSeals(), ...derivations()]
}
