/*
 * Plays whole networks of relays in simulated time and checks that they keep agreeing on one chain
 * through lies, wrong clocks, lost stores and power cuts. Most tests build a `Network` from a
 * fixed seed, start its relays, do the harm by killing relays, shifting `skew` or wrapping `ask`,
 * `say` or `hear`, and let time go on with `pass`. The outcome is read from the lines on a relay's
 * disk, the votes it says, or `isSigning`. Handlers that count votes after a recovery are set only
 * once the time allowed for it is over, so that earlier votes do not help.
 */
import { beforeAll, expect, test } from 'vitest'
import type { Tail } from '../../../relay/names/agree.ts'
import { hex } from '../../../src/base/bytes.ts'
import { coreInit } from '../../../src/core/index.ts'
import { blockId } from '../../../src/registry/index.ts'
import { Chance } from '../clock.ts'
import { playAgreement } from './agreement.ts'
import { penOf } from './marks.ts'
import { Network, WEEK_S, type PlayedRelay } from './network.ts'

beforeAll(() => coreInit())

// Without `liars`, fewer than a third lie: at most 1 of 4, 2 of 7 or 3 of 10, and one less of 7 or
// 10 can be the limit where the table changes weekly.
test.each([4, 7, 10])('%i relays keep one truth through six turns, whatever happens to them', async (signers) => {
  for (let seed = 0; seed < 3; seed++) expect((await playAgreement(seed, { signers })).faults, `seed ${seed}`).toEqual([])
})

// The counterpart of the test above: it shows that the judge does notice a fork when there is one.
// Only faults that begin with `two` count, as a mere standstill would prove nothing here.
test('two truths are seen where more than half of the relays lie', { tags: 'long' }, async () => {
  const faults: string[] = []
  for (let seed = 0; seed < 12 && !faults.length; seed++) {
    const played = await playAgreement(seed, { signers: 7, liars: 4, turns: 2 })
    faults.push(...played.faults.filter((fault) => fault.startsWith('two')))
  }
  expect(faults.length).toBeGreaterThan(0)
})

test('a relay whose clock is wrong says so, and holds up nobody', async () => {
  const network = new Network(new Chance(1), 7)
  // Relay 1 is 40 s ahead and relay 2 is 20 s behind; the other five keep the right time.
  network.relays.forEach((relay, i) => (relay.skew = [0, 40, -20][i] ?? 0))
  for (const relay of network.relays) relay.start()
  let lines = 0
  // Counted at relay 6 alone, whose clock is right, so that each final block counts once and not
  // once for every relay.
  network.onFinal = (relay, block) => (lines += relay.index === 6 && block.header.flags & 1 ? 1 : 0)
  await network.pass(900)
  expect(lines).toBeGreaterThan(15)
  // Exactly two lines may mention the clock in 900 s, so a warning that is told again and again
  // fails too. The cut at 50 characters drops the end of the text.
  expect(network.told.filter((line) => line.includes('clock')).map((line) => line.replace(/^\S+ /, '').slice(0, 50))).toEqual([
    expect.stringMatching(/relay [12]: the clock of this machine is/), expect.stringMatching(/relay [12]: the clock of this machine is/),
  ])
})

test('a relay that started while its clock was ten days ahead signs as soon as that is set right', async () => {
  const network = new Network(new Chance(6), 7)
  const [late] = network.relays as [PlayedRelay]
  for (const relay of network.relays) relay.start()
  await network.pass(90)
  late.kill()
  // Ten days are more than a week, so this clock stands in a later week than those of the others.
  late.skew = 10 * 86_400
  late.start()
  // Right after a step began.
  await network.pass(20.5 - (network.now % 5))
  late.skew = 0
  await network.pass(60)
  expect(late.runs[0]!.agreement.isSigning).toBe(true)
})

test('a relay that comes to another state than all others takes theirs, and signs again', async () => {
  const network = new Network(new Chance(5), 7)
  for (const relay of network.relays) relay.start()
  await network.pass(120)
  const [apart, other] = network.relays as [PlayedRelay, PlayedRelay]
  const { claims } = apart.runs[0]!
  // Each later root is folded from this one, so `certified` finds another root than the header has
  // and throws `OtherState`, until `replace` brings in the state of another relay.
  claims.state = { ...claims.state, root: network.chance.bytes(32) }
  await network.pass(300)
  let votes = 0
  network.onSaid = (from, { kind }) => void (votes += from === apart && kind === 'Vote' ? 1 : 0)
  await network.pass(300)
  // It may be at most two lines behind: with the other at height 10, it needs 8.
  expect(claims.written.line.header.height).toBeGreaterThan(other.runs[0]!.claims.written.line.header.height - 3)
  expect(votes).toBeGreaterThan(20)
})

/** Seven relays, of which the first has itself asked again and again, by speaking of a week that nobody knows, and answers as it likes. */
function withLiar(seed: number, answer: (tail: Tail, liar: PlayedRelay) => Tail): Network {
  const network = new Network(new Chance(seed), 7)
  const liar = network.relays[0]!
  const ask = network.ask.bind(network)
  // The true answer is fetched first, also from the liar, so that `answer` can build on a real
  // tail.
  network.ask = async (from, twin, to, number) => {
    const tail = await ask(from, twin, to, number)
    return to === liar.name ? answer(tail, liar) : tail
  }
  // This handler is the bait that gets the liar asked. A test that sets its own `onSaid` on this
  // network replaces it and ends the questions.
  network.onSaid = (from, word) => {
    if (from === liar || word.kind !== 'Propose') return
    const { header } = word.block
    // Only the week is moved; the block keeps the id of the honest one.
    const later = { ...word, block: { ...word.block, header: { ...header, week: header.week + 1 } } }
    for (const { runs: [run], index } of network.relays) if (index) run?.agreement.hear(later, liar.name)
  }
  for (const relay of network.relays) relay.start()
  return network
}

test('a relay that says it has gone on, and shows nobody where to, keeps no other from signing', async () => {
  // The liar claims a top of a million but sends no block that would lead there.
  const network = withLiar(2, () => ({ blocks: [], yours: undefined, top: 1e6, signs: true }))
  let lines = 0
  network.onFinal = (relay, block) => (lines += relay.index === 6 && block.header.flags & 1 ? 1 : 0)
  await network.pass(900)
  expect(lines).toBeGreaterThan(20)
  const [, , , late] = network.relays
  // A relay that starts anew has to ask where the others are, and so meets the liar's claim while
  // it is not yet signing.
  late!.kill()
  await network.pass(300)
  late!.start()
  await network.pass(200)
  expect(late!.runs[0]!.agreement.isSigning).toBe(true)
})

test('blocks that one relay makes up stay with nobody', async () => {
  const network = withLiar(3, (tail, { row }) => {
    // An empty tail leaves nothing to build on, so the made up blocks then follow the genesis
    // block.
    const { block } = tail.blocks.at(-1) ?? { block: network.genesis }
    const at = network.tableOf(block.header.week).indexOf(row)
    // Fifty rivals for the same number and slot: the random `entries` give each its own id, and
    // each has one vote, properly signed with the liar's own key.
    const madeUp = Array.from({ length: 50 }, () => {
      const header = { ...block.header, flags: 0, number: block.header.number + 1, slot: block.header.slot + 5, parent: block.id, entries: network.chance.bytes(32) }
      const id = blockId(header)
      return { block: { id, header, entries: [] }, votes: new Map([[at, penOf(row.voteKey).sign('vote', id, header.slot)]]), certificate: undefined }
    })
    return { ...tail, blocks: [...tail.blocks, ...madeUp] }
  })
  await network.pass(300)
  const known = network.relays[3]!.runs[0]!.agreement.tail('', 0).blocks
  // Makes sure that honest blocks were kept, since an empty tail would pass the next check as
  // well.
  expect(known.length).toBeGreaterThan(20)
  expect(known.filter(({ votes }) => votes.size === 1).length).toBeLessThan(5)
})

test('a relay that says more than anybody has to say takes no time from the others', async () => {
  const network = new Network(new Chance(4), 7)
  for (const relay of network.relays) relay.start()
  await network.pass(60)
  const [{ row, name }, other] = [network.relays[0]!, network.relays[3]!]
  const week = Math.floor(network.now / WEEK_S)
  let checked = 0
  for (let i = 0; i < 10_000; i++) {
    const vote = {
      week, row: network.tableOf(week).indexOf(row), id: network.chance.bytes(32), slot: Math.floor(network.now / 5) * 5,
      // Counts how often a signature is looked at, which stands for the costly work of checking
      // it.
      get signature() {
        checked++
        return new Uint8Array(8)
      },
    }
    // No time passes in this loop, so all 10,000 votes, each for another random id, come within
    // one step.
    other.runs[0]!.agreement.hear({ kind: 'Vote', vote }, name)
  }
  // Zero would mean that the votes are dropped before anybody looks at them, and the upper limit
  // would then say nothing.
  expect(checked).toBeGreaterThan(0)
  expect(checked).toBeLessThan(200)
})

/** Seconds until a relay has written a new line; `Infinity` after half an hour. */
async function untilNewLine(network: Network, by = network.relays.at(-1)!): Promise<number> {
  const since = network.now
  // Read from the disk, so a line counts only once this relay has saved it, and only if its slot
  // is later than the call. The relay asked about must be up, or the wait ends in `Infinity`.
  const isNew = () => by.disk.state.written.line.header.slot > since
  while (!isNew() && network.now < since + 1800) await network.pass(5)
  return isNew() ? network.now - since : Infinity
}
/**
 * Starts the first `count` of `of` relays; the rest exist but stay down until a test starts them.
 */
const begun = async (seed: number, count = 7, of = 7): Promise<Network> => {
  const network = new Network(new Chance(seed), of)
  for (const relay of network.relays.slice(0, count)) relay.start()
  await network.pass(120)
  return network
}
const nextTurn = (network: Network): number => Math.ceil(network.now / WEEK_S) * WEEK_S

test('a power cut of all relays right when a turn is final ends nothing', async () => {
  // Each moment gets a network of its own, 50 ms apart, to hit different stages of finishing the
  // turn.
  for (const after of [10.1, 10.15, 10.2, 10.25]) {
    const network = await begun(1)
    const turn = nextTurn(network)
    network.sleepUntil(turn - 60)
    // Counting from `network.now` makes the cut fall at exactly `after` seconds past the turn,
    // wherever the sleep ended.
    await network.pass(turn - network.now + after)
    for (const relay of network.relays) relay.kill()
    await network.pass(3)
    for (const relay of network.relays) relay.start()
    expect(await untilNewLine(network), `cut ${after} s after the turn`).toBeLessThan(300)
    expect(network.troubles.map(String).filter((trouble) => trouble.includes('OtherState'))).toEqual([])
  }
})

test.each([0, 3])('a relay that hears no seal of a turn asks for them, and goes on, also after %i lost their stores together', async (lost) => {
  const network = await begun(6)
  const [deaf] = network.relays as [PlayedRelay]
  // With 3 lost, relays 0 to 2 forget everything at once, the later deaf one among them. The wait
  // below lets them recover before the turn.
  for (const relay of network.relays.slice(0, lost)) {
    relay.kill()
    relay.loseStore()
    relay.start()
  }
  expect(await untilNewLine(network)).toBeLessThan(600)
  await network.pass(60)
  const { agreement } = deaf.runs[0]!
  const hear = agreement.hear.bind(agreement)
  let isDeaf = true
  // Only seals spoken to it are dropped; all other words still arrive, and so do answers to its
  // questions.
  agreement.hear = (word, from) => (isDeaf && word.kind === 'Seal' ? undefined : hear(word, from))
  const turn = nextTurn(network)
  network.sleepUntil(turn - 30)
  await network.pass(100)
  isDeaf = false
  await network.pass(200)
  // It is deaf until 70 s after the turn and hears again until about 270 s after it, so a line
  // from later than 150 s shows that it went on.
  expect(deaf.disk.state.written.line.header.slot).toBeGreaterThan(turn + 150)
})

test('a clock that was ahead for two minutes keeps a relay from signing no longer', async () => {
  const network = await begun(7)
  const [ahead] = network.relays as [PlayedRelay]
  ahead.skew = 3600
  await network.pass(120)
  ahead.skew = 0
  ahead.kill()
  ahead.start()
  // Votes for slots an hour ahead were possible before. Were the relay bound by them, it would
  // stay silent far longer than these two minutes.
  await network.pass(120)
  let votes = 0
  network.onSaid = (from, { kind }) => void (votes += from === ahead && kind === 'Vote' ? 1 : 0)
  await network.pass(120)
  expect(votes).toBeGreaterThan(10)
})

test.each([[false], [true]])('relays whose clocks were ahead together are bound no longer than that (started anew: %s)', async (isAnew) => {
  const network = await begun(17, 5, 5)
  const ahead = network.relays.slice(0, 2)
  for (const relay of ahead) relay.skew = 10 * 86_400
  await network.pass(180)
  // The premise of the test: both have a slot more than a day ahead on their disks, or there would
  // be nothing to be freed from.
  expect(ahead.map(({ disk }) => disk.own!.slot > network.now + 86_400)).toEqual([true, true])
  for (const relay of ahead) {
    relay.skew = 0
    // In the other case the same run goes on, with all it holds in memory.
    if (isAnew) relay.kill()
    if (isAnew) relay.start()
  }
  expect(await untilNewLine(network)).toBeLessThan(150)
  // Nor do they remind each other of it later: whoever lost their store would hear that instead of their last vote.
  const [one, other] = ahead as [PlayedRelay, PlayedRelay]
  expect(one.runs[0]!.agreement.tail(other.name, 0).yours!.slot).toBeLessThan(network.now + 10)
})

test.each([[false], [true]])('relays whose clocks were ahead for long vote no second time in a step (started anew: %s)', async (isAnew) => {
  const network = await begun(18, 7, 7)
  const votes = new Map<string, string>()
  const doubled: string[] = []
  network.onSaid = (from, word) => {
    if (word.kind !== 'Vote') return
    const [step, id] = [`${from.index} at ${word.vote.slot}`, hex(word.vote.id)]
    // A first vote is compared with itself and passes, and so does the same vote said twice; only
    // another id for the same relay and slot is a fault.
    if ((votes.get(step) ?? id) !== id) doubled.push(step)
    votes.set(step, id)
  }
  const ahead = network.relays.slice(0, 2)
  for (const relay of ahead) relay.skew = 1000
  await network.pass(1000)
  for (const relay of ahead) {
    relay.skew = 0
    if (isAnew) relay.kill()
    if (isAnew) relay.start()
  }
  // Ahead by 1000 s for 1000 s, they voted for slots from 1000 to 2000 s after the start. This
  // pass goes from 1000 to 2100 s, so the right clock comes through all of those slots again.
  await network.pass(1100)
  expect(doubled).toEqual([])
})

test('a relay that forgot its votes while its clock was ahead signs once that is set right', async () => {
  const network = await begun(13)
  const [ahead] = network.relays as [PlayedRelay]
  ahead.kill()
  ahead.loseStore()
  ahead.skew = 10 * 86_400
  ahead.start()
  await network.pass(500)
  ahead.skew = 0
  // The relay is not started anew here: the run that began with the wrong clock has to recover by
  // itself.
  await network.pass(90)
  let votes = 0
  network.onSaid = (from, { kind }) => void (votes += from === ahead && kind === 'Vote' ? 1 : 0)
  await network.pass(120)
  expect(votes).toBeGreaterThan(10)
})

test('relays that come for the first time, or lost what they knew together, sign where the others lack them', async () => {
  const young = await begun(8, 5)
  young.relays[0]!.kill()
  await young.pass(60)
  for (const late of young.relays.slice(5)) late.start()
  // The wait looks at the last relay, one of the two latecomers, so it must have caught up and
  // written the line itself.
  expect(await untilNewLine(young)).toBeLessThan(600)
  for (const lost of [3, 4]) {
    const network = await begun(9 + lost)
    for (const relay of network.relays.slice(0, lost)) {
      relay.kill()
      relay.loseStore()
      relay.start()
    }
    expect(await untilNewLine(network), `${lost} lost their stores`).toBeLessThan(600)
  }
})

test('a relay that heard nothing of a liar when all began signs as soon as the others need it', async () => {
  const network = new Network(new Chance(14), 4)
  const [deaf, , , liar] = network.relays as [PlayedRelay, PlayedRelay, PlayedRelay, PlayedRelay]
  const ask = network.ask.bind(network)
  // The liar gives relay 0 no answer, and below it says no seal to anybody, so relay 0 cannot
  // learn from it that it takes part.
  network.ask = (from, twin, to, number) => (from === deaf && to === liar.name ? Promise.reject(new Error('silent')) : ask(from, twin, to, number))
  const say = network.say.bind(network)
  network.say = (from, twin, word, to) => (from === liar && word.kind === 'Seal' ? undefined : say(from, twin, word, to))
  for (const relay of network.relays) relay.start()
  // The others have made blocks without it, and some are final.
  await network.pass(28)
  liar.kill()
  // The relay has to be named: by default the wait would look at the last one, which is the liar
  // that was just killed.
  expect(await untilNewLine(network, deaf)).toBeLessThan(120)
})

test('a relay whose votes count since the last turn signs right after a power cut', async () => {
  // The table needs the number of the turn before its network exists, so another network is made
  // just to read the clock. Both must begin in the same week.
  const turn = Math.ceil(new Network(new Chance(1), 5).now / WEEK_S)
  // The first row weighs nothing before the turn and has its usual weight from then on.
  const network = new Network(new Chance(15), 5, (rows, week) => rows.map((row, i) => (i || week >= turn ? row : { ...row, weight: 0 })))
  const [, away] = network.relays as [PlayedRelay, PlayedRelay]
  for (const relay of network.relays.slice(1)) relay.start()
  await network.pass(120)
  network.sleepUntil(turn * WEEK_S - 60)
  await network.pass(75)
  for (const relay of network.relays) relay.kill()
  // The cut came 15 s after the turn. Relay 1 stays away, so relay 0, whose weight is new, is one
  // of only four that are left.
  for (const relay of network.relays) if (relay !== away) relay.start()
  expect(await untilNewLine(network)).toBeLessThan(120)
})

test('two of seven that lie and fall silent hold up no founding where one relay comes late and another was lied to', async () => {
  const network = new Network(new Chance(16), 7)
  const [late, deaf, one, two] = network.relays as [PlayedRelay, PlayedRelay, PlayedRelay, PlayedRelay]
  const ask = network.ask.bind(network)
  network.ask = (from, twin, to, number) => (from === deaf && (to === one.name || to === two.name) ? Promise.reject(new Error('silent')) : ask(from, twin, to, number))
  for (const relay of network.relays) if (relay !== late) relay.start()
  await network.pass(45)
  one.kill()
  two.kill()
  await network.pass(60)
  // With two dead, five of seven are up only now, and these include both the late relay and the
  // one that got no answers.
  late.start()
  expect(await untilNewLine(network)).toBeLessThan(600)
})

test('a relay that hands on votes which nobody signed is not read on, and asked nothing for a while', async () => {
  let answers = 0
  let checked = 0
  const network = withLiar(10, (tail) => {
    answers++
    // Votes that count each reading of their length, so `checked` shows how far a relay got into
    // them.
    const votes = new Map(Array.from({ length: 7 }, (_, row) => [row, {
      get length() {
        checked++
        return 8
      },
    } as Uint8Array]))
    return { ...tail, blocks: Array.from({ length: 500 }, (_, i) => {
      // Each block is 5 s older than the one before, which gives all 500 their own ids.
      const header = { ...network.genesis.header, number: 1, slot: Math.floor(network.now / 5) * 5 - 5 * i, parent: network.genesis.id }
      return { block: { id: blockId(header), header, entries: [] }, votes, certificate: undefined }
    }) }
  })
  await network.pass(300)
  expect(answers).toBeGreaterThan(0)
  // One answer holds 3500 votes, so fewer than 50 readings over all answers mean that reading
  // stops early. Fewer than 20 answers in 300 s mean that the liar is left alone for a while,
  // though the bait goes on.
  expect([answers < 20, checked < 50]).toEqual([true, true])
})

test('a disk that fails once while a relay starts does not keep it from taking part', async () => {
  const network = await begun(11)
  const [relay] = network.relays as [PlayedRelay]
  relay.kill()
  const { blocks } = relay.disk
  // The first reading puts the real blocks back before it throws, so exactly one attempt fails and
  // the next one finds everything.
  relay.disk.blocks = { values: () => {
    relay.disk.blocks = blocks
    throw new Error('the disk')
  } } as unknown as typeof blocks
  relay.start()
  await network.pass(90)
  expect(relay.runs[0]!.agreement.isSigning).toBe(true)
})

test('who was away for a minute catches up also where all others began anew meanwhile', async () => {
  const network = await begun(12, 4, 4)
  const [late, ...others] = network.relays as [PlayedRelay, ...PlayedRelay[]]
  late.kill()
  await network.pass(70)
  // All three are down at the same moment, so what they held only in memory is gone when the late
  // one asks.
  for (const relay of others) relay.kill()
  for (const relay of others) relay.start()
  await network.pass(10)
  late.start()
  await network.pass(100)
  const heights = network.relays.map(({ disk }) => disk.state.written.line.header.height)
  // The highest and the lowest may differ by one line, as a relay may be just about to write it.
  expect(Math.max(...heights) - Math.min(...heights)).toBeLessThan(2)
})
