/**
 * `npm run soak` lets three people write to each other for five minutes, while browsers, relays and networks fail them,
 * and says whether every text arrived once and in order. `npm run soak 60` takes an hour, and SEED=… draws the same fate
 * again, though real browsers keep a rhythm of their own. Speaks to this machine only.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sleep } from '../src/base/time.ts'
import { chanceFrom, type Chance } from '../test/seeded.ts'
import { add, addressOf, write } from '../test/steps.ts'
import { openWorld, type Person } from '../test/world.ts'
import { buildFiles } from './deploy.ts'
import { startRelays, type RelayProcess } from './relays.ts'
import { onEnd } from './setting.ts'

const [minutes = 5] = process.argv.slice(2).map(Number)
const seed = Number(process.env.SEED) || Date.now() % 1_000_000
const ROUND_MS = 60_000
/** A text may wait for a relay's, a browser's and a session's return one after the other. */
const SETTLE_MS = 240_000
/** What was typed this shortly before a power cut may be gone, for both. */
const UNSAVED_MS = 1500
/** Growth of a page that stayed open, beyond what the texts of a round take. */
const HEAP_MB = 12

interface Friend {
  name: string
  person: Person
  address: string
  /** Keeps one page open from the beginning to the end, to see whether it grows. */
  calm: boolean
}
interface Said {
  text: string
  at: number
  /** Its author's browser was killed right after the press. */
  cut?: boolean
}

const home = mkdtempSync(join(tmpdir(), 'zelna-soak-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, stop } = await startRelays(join(home, 'relays'), 0)
const world = await openWorld(relays, built)
const end = async (): Promise<void> => {
  try {
    await world.end()
  } finally {
    await stop()
    rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
  }
}
onEnd(end)

const begun = Date.now()
const clock = (): string => new Date(Date.now() - begun).toISOString().slice(14, 23)
let diary: string[] = []
const note = (who: string, what: string): void => void diary.push(`${clock()} ${who} ${what}`)

console.log(`SEED=${seed}, ${minutes} min`)
const friends = await Promise.all(['Anna', 'Boris', 'Clara'].map(async (name): Promise<Friend> => {
  const person = await world.person(name)
  return { name, person, address: await addressOf(person.page), calm: name === 'Clara' }
}))
await acquaintAll()

let broken: string[] = []
const heaps: number[] = []
for (let round = 1; !broken.length && Date.now() - begun < minutes * 60_000; round++) {
  diary = []
  const said: Saying = new Map()
  const until = Date.now() + ROUND_MS
  const stuck = await Promise.all([
    ...friends.map((friend, at) => live(friend, round, said, until, chanceFrom(seed + 100 * round + at))),
    ...relays.map((relay, at) => endanger(relay, at + 1, until, chanceFrom(seed + 100 * round + 10 + at))),
  ]).then(() => undefined, (error: Error) => error.message)
  if (stuck) {
    broken = [stuck]
    break
  }
  const chaos = Date.now()
  while ((broken = await wrongs(round, said)).length && Date.now() - chaos < SETTLE_MS) await sleep(500)
  broken.push(...world.people.flatMap(({ troubles }) => troubles.splice(0)))
  heaps.push(await heapOf(friends.find(({ calm }) => calm)!.person.page))
  const count = [...said.values()].flat().length
  const times = (what: string) => diary.filter((line) => line.includes(what)).length
  console.log(`round ${round}: ${count} texts; ${times('browser killed')} browsers and ${times('relay killed')} relays killed, `
    + `${times('offline')} networks lost; all there after ${((Date.now() - chaos) / 1000).toFixed(0)} s; ${heaps.at(-1)!.toFixed(1)} MB`)
}
// The first rounds fill what every page fills once.
if (!broken.length && heaps.length > 4 && heaps.at(-1)! > heaps[2]! + HEAP_MB) broken.push(`a page grew: ${heaps.map((mb) => mb.toFixed(1)).join(' ')} MB`)
await end().catch((error: Error) => broken.push(error.message))
if (broken.length) {
  console.error([...diary, '', ...broken, '', `SEED=${seed} npm run soak ${minutes}`].join('\n'))
  process.exit(1)
}
console.log('Every text arrived once and in order.')
process.exit(0)

// ── What happens ─────────────────────────────────────────────────────────────────────────────────────────────────

/** Everybody knows everybody: each pair has its first text and its answer. */
async function acquaintAll(): Promise<void> {
  const pairs = friends.flatMap((one, at) => friends.slice(at + 1).map((other) => [one, other] as const))
  for (const [one, other] of pairs) {
    await add(one.person.page, other.address)
    await write(one.person.page, 'Hello')
  }
  for (const [one, other] of pairs) {
    const { page } = other.person
    await row(page, one).waitFor()
    await openChat(page, one)
    await write(page, 'Hi')
  }
}

function row(page: Page, { address }: Friend) {
  return page.locator('#contacts .contact', { hasText: address.slice(0, 6) })
}

function openChat(page: Page, other: Friend): Promise<void> {
  return row(page, other).click()
}

type Saying = Map<string, Said[]>
function way(from: Friend, to: Friend): string {
  return `${from.name} to ${to.name}`
}

async function live(me: Friend, round: number, said: Saying, until: number, chance: Chance): Promise<void> {
  const { person } = me
  const others = friends.filter((other) => other !== me)
  let open: Friend | undefined
  let count = 0

  const say = async (): Promise<void> => {
    if (!open || !chance.below(4)) await openChat(person.page, open = others[chance.below(others.length)]!)
    const text = `${me.name} ${round}-${++count}.`
    const one: Said = { text, at: Date.now() }
    const texts = said.get(way(me, open))
    if (texts) texts.push(one)
    else said.set(way(me, open), [one])
    note(me.name, `writes to ${open.name}: ${text}`)
    await write(person.page, text)
  }
  const loseNetwork = async (): Promise<void> => {
    note(me.name, 'offline')
    await person.page.context().setOffline(true)
    await say()
    await sleep(chance.below(8000))
    await person.page.context().setOffline(false)
    note(me.name, 'online')
  }
  const restart = async (kill: boolean): Promise<void> => {
    note(me.name, kill ? 'browser killed' : 'browser closed')
    if (kill) for (const one of [...said.values()].flat()) one.cut ||= one.text.startsWith(`${me.name} `) && Date.now() - one.at < UNSAVED_MS
    await (kill ? person.kill() : person.close())
    await sleep(chance.below(8000))
    open = undefined
    await person.open()
    note(me.name, 'browser open')
  }

  while (Date.now() < until) {
    await sleep(chance.below(4000))
    const fate = chance.below(20)
    if (fate === 0) await loseNetwork()
    else if (fate === 1 && !me.calm) await restart(false)
    else if (fate < 4 && !me.calm) await restart(true)
    else await say()
  }
}

async function endanger(relay: RelayProcess, number: number, until: number, chance: Chance): Promise<void> {
  for (;;) {
    const peace = 5000 + chance.below(40_000)
    if (Date.now() + peace > until) return
    await sleep(peace)
    const kill = chance.below(3) > 0
    note(`r${number}`, kill ? 'relay killed' : 'relay stopped')
    await relay.stop(kill ? 'SIGKILL' : 'SIGTERM')
    await sleep(chance.below(12_000))
    await relay.restart()
    note(`r${number}`, 'relay back')
  }
}

// ── What came of it ──────────────────────────────────────────────────────────────────────────────────────────────

interface Shown {
  text: string
  mine: boolean
  failed: boolean
}

async function shown(me: Friend, other: Friend): Promise<Shown[]> {
  const { page } = me.person
  await openChat(page, other)
  await page.locator('#chName', { hasText: other.address.slice(0, 6) }).waitFor()
  return page.locator('#log .msg:is(.me, .them)').evaluateAll((bubbles) => bubbles.map((one) => ({
    text: one.querySelector('.text')!.textContent!, mine: one.classList.contains('me'), failed: one.classList.contains('failed'),
  })))
}

/** What is not as it should be in this round's texts. Empty in the end: each stands in both chats, once and in order. */
async function wrongs(round: number, said: Saying): Promise<string[]> {
  const chats = new Map<string, Shown[]>()
  await Promise.all(friends.map(async (me) => {
    for (const other of friends) if (other !== me) chats.set(way(me, other), await shown(me, other))
  }))
  /** From the first text of the round on: an older one that comes once more stands out. */
  const since = (chat: Shown[], mine: boolean): Shown[] => {
    const side = chat.filter((one) => one.mine === mine)
    const first = side.findIndex(({ text }) => text.includes(` ${round}-`))
    return first < 0 ? [] : side.slice(first)
  }
  const list = (texts: readonly { text: string }[]): string => texts.map(({ text }) => text).join(' ')
  return friends.flatMap((me) => friends.filter((other) => other !== me).flatMap((other) => {
    const typed = said.get(way(me, other)) ?? []
    const sent = since(chats.get(way(me, other))!, true)
    const arrived = since(chats.get(way(other, me))!, false)
    const kept = typed.filter(({ text, cut }) => !cut || sent.some((one) => one.text === text))
    return [
      ...(list(sent) === list(kept) ? [] : [`${way(me, other)}: typed ${list(kept)}; own chat shows ${list(sent)}`]),
      ...(list(arrived) === list(sent.filter(({ failed }) => !failed)) ? [] : [`${way(me, other)}: sent ${list(sent)}; arrived ${list(arrived)}`]),
    ]
  }))
}

async function heapOf(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize } = await session.send('Runtime.getHeapUsage')
  await session.detach()
  return usedSize / 1e6
}
