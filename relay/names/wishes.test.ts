/*
 * Ticks a Wishes against the fixture's Chain in a temporary folder and reads the roll it passes to
 * order.give. The other parts of the house are small fakes. Since give only records the entry or
 * sets a flag, the chain never receives the roll, and each new Wishes within a test meets the same
 * state. Clock and chance are fixed by the test, so the moment of speaking can be computed
 * exactly.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { hex } from '../../src/base/bytes.ts'
import { coreInit, ed25519Public, randomBytes, x25519Public } from '../../src/core/index.ts'
import { bookRowOf, groupOf, weekOf } from '../../src/registry/index.ts'
import { encode } from '../../src/wire/index.ts'
import { bookRow, ENTRY, MAX_ROWS, readBody, readEntry } from '../../src/wire/names/index.ts'
import { Chain, DAY, START } from './chain.fixture.ts'
import { about } from './messages.ts'
import { Wishes, type WishesHouse } from './wishes.ts'

let folder: string
let chain: Chain
beforeEach(async () => {
  await coreInit()
  folder = await mkdtemp(join(tmpdir(), 'zelna-wishes-'))
  chain = await new Chain(folder).open()
})
afterEach(async () => {
  await chain.close()
  await rm(folder, { recursive: true })
})

test('a relay says its word also where another one answers nonsense', async () => {
  const [own, ...others] = chain.secrets.map((secret) => ({ publicKey: x25519Public(secret), vote: { secret, publicKey: ed25519Public(secret) } }))
  const place = (key: Uint8Array, reward?: Uint8Array) => bookRowOf({ key, host: 'localhost', port: 9, keepMailDays: 30, ...(reward && { reward }) })
  // No number of the field that money counts in.
  const noAddress = encode(about, { voteKey: others[1]!.vote.publicKey, place: encode(bookRow, place(others[1]!.publicKey, new Uint8Array(32).fill(255))) })
  // The second answer carries the right key and host, so neither of those comparisons is what
  // drops it.
  const answers = [randomBytes(40), noAddress]
  const given: Uint8Array[] = []
  const wishes = new Wishes({
    state: chain.state, keys: own, order: { give: (entry: Uint8Array) => given.push(entry) }, now: () => START + 60, chance: () => 0,
    members: () => others.map(({ publicKey: key }) => ({ key, line: 'wss://localhost' })), place: () => place(own!.publicKey),
    peers: { isLinked: () => true, ask: async (key: Uint8Array) => answers[others.findIndex(({ publicKey }) => publicKey === key)] },
  } as unknown as WishesHouse)
  await wishes.tick()
  // The roll still goes out, only without changes: each bad answer becomes undefined by itself
  // instead of making the whole tick fail.
  expect(given.map((entry) => readBody(ENTRY.roll, readEntry(entry).body).changes)).toEqual([[]])
})

test('a relay that starts shortly before a turn is heard before it', async () => {
  const [own] = chain.secrets.map((secret) => ({ publicKey: x25519Public(secret), vote: { secret, publicKey: ed25519Public(secret) } }))
  const turn = (weekOf(START) + 1) * 7 * DAY
  // An empty file makes the changes empty without asking anybody, so this house needs neither
  // peers nor place.
  const saidAt = async (start: number, chance: number) => {
    let now = start
    let isSaid = false
    const wishes = new Wishes({ state: chain.state, keys: own, order: { give: () => (isSaid = true) }, now: () => now, chance: () => chance, members: () => [] } as unknown as WishesHouse)
    // The step of 10 seconds also runs after the tick that spoke, so the result is 10 less than
    // the real lead.
    for (; !isSaid; now += 10) await wishes.tick()
    return turn - now
  }
  // With 900 seconds left, the wait is spread over 900 - 300 = 600. At chance 0.999 it speaks on
  // the tick at 600, and 290 is returned.
  for (const chance of [0, 0.5, 0.999]) expect(await saidAt(turn - 900, chance)).toBeGreaterThan(240)
  // As a rule they do not all speak at once.
  expect(await saidAt(turn - 3 * DAY, 0.999)).toBeLessThan(3 * DAY - 2600)
})

test('a relay asks for as much as a roll holds, and for nobody who says another key, place or neighbour than its operator did', async () => {
  const [own] = chain.secrets.map((secret) => ({ publicKey: x25519Public(secret), vote: { secret, publicKey: ed25519Public(secret) } }))
  const strangers = Array.from({ length: 400 }, (_, i) => ({ key: randomBytes(32), voteKey: randomBytes(32), host: `relay-${i}.example` }))
  // The first three strangers each contradict one thing. Vote key and host are compared in
  // changeFor, but the group is not, so that case rests on the checks around it.
  const [otherKey, otherHost, otherGroup] = strangers.map(({ key }) => hex(key))
  const answerOf = ({ key, voteKey, host }: (typeof strangers)[number]) => {
    const row = bookRowOf({ key, host: hex(key) === otherHost ? 'elsewhere.example' : host, port: 1, keepMailDays: 30 })
    return encode(about, {
      voteKey: hex(key) === otherKey ? randomBytes(32) : voteKey,
      place: encode(bookRow, hex(key) === otherGroup ? { ...row, group: groupOf('relay-9.example') } : row),
    })
  }
  const given: Uint8Array[] = []
  const ask = async (members: typeof strangers) => {
    await new Wishes({
      state: chain.state, keys: own, order: { give: (entry: Uint8Array) => given.push(entry) }, now: () => START + 60, chance: () => 0,
      members: () => members.map(({ key, voteKey, host }) => ({ key, voteKey, operator: host, line: `wss://${host}?key=${hex(key)}` })),
      place: () => bookRowOf({ key: own!.publicKey, host: 'localhost', port: 9, keepMailDays: 30 }),
      peers: { isLinked: () => true, ask: async (key: Uint8Array) => answerOf(strangers.find((one) => one.key === key)!) },
    } as unknown as WishesHouse).tick()
    // Both calls of ask push into the same list, so the newest entry is the last.
    const { changes } = readBody(ENTRY.roll, readEntry(given.at(-1)!).body)
    return changes.flatMap((change) => (change.kind === 'Set' ? [hex(change.row.key)] : []))
  }
  // Own row stays and two Removes each free a place, so MAX_ROWS - 3 + 2 new rows fit. Removes are
  // not counted here.
  const all = await ask(strangers)
  // Two relays of the table are in nobody's file any more.
  expect([all.length, given[0]!.length < 60_000]).toEqual([MAX_ROWS - 1, true])
  // Sorting comes before the cut, so relays with the same surplus ask for the same rows.
  expect(all).toEqual([...all].sort())
  // Of five, the three contradicting ones drop out and indexes 3 and 4 remain.
  expect((await ask(strangers.slice(0, 5))).sort()).toEqual(strangers.slice(3, 5).map(({ key }) => hex(key)).sort())
})
