/**
 * `npm run soak` lets three people write to each other, to their group and to the readers of a channel for five minutes, with
 * files in between, while browsers, relays and networks fail them; two of them take usernames meanwhile. It says whether every
 * text arrived once and in order, every file, and whether the names lead to them. `npm run soak 60` takes an hour, and SEED=…
 * draws the same fate again, though real browsers keep a rhythm of their own. Speaks to this machine only.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sleep } from '../src/base/time.ts'
import { chanceFrom, type Chance } from '../test/seeded.ts'
import { add, addressOf, bubble, follow, foundGroup, joinGroup, mark, publish, takeName, write } from '../test/steps.ts'
import { openWorld, type Person } from '../test/world.ts'
import { buildFiles } from './deploy.ts'
import { NETWORK, startRelays, type RelayProcess } from './relays.ts'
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
/** Where something is said. */
interface Place {
  /** What stands over it; a pair of people see each other's address there. */
  name?: string
  people: readonly Friend[]
  /** Nobody else may write there. */
  voice?: Friend
}
interface Said {
  by: Friend
  /** A text, or the name of a file. */
  text: string
  at: number
  /** Its author's browser was killed right after the press. */
  cut?: boolean
}

const home = mkdtempSync(join(tmpdir(), 'zelna-soak-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, genesis, stop } = await startRelays(join(home, 'relays'), 0, NETWORK)
const world = await openWorld(relays, built, genesis)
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
  const person = await world.person(name, { stored: { zelna_calls: '1' } })
  return { name, person, address: await addressOf(person.page), calm: name === 'Clara' }
}))
const places = await meetEverywhere()
// Their names are taken while all that happens.
const named = friends.filter(({ calm }) => !calm)
for (const { name, person: { page } } of named) {
  await page.click('#btnProfile')
  await takeName(page, nameOf(name))
  await page.locator('#mNick').locator('.road, .seal').first().waitFor()
  for (const sheet of ['#mNick', '#mProfile']) await page.locator(`${sheet} [data-close]`).first().click()
}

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
if (!broken.length) {
  const seeker = friends.find(({ calm }) => calm)!
  for (const one of named) if (!(await leadsTo(seeker, one))) broken.push(`@${nameOf(one.name)} does not lead to ${one.name}`)
}
await end().catch((error: Error) => broken.push(error.message))
if (broken.length) {
  console.error([...diary, '', ...broken, '', `SEED=${seed} npm run soak ${minutes}`].join('\n'))
  process.exit(1)
}
console.log('Every text arrived once and in order, and every file, and the names of both lead to them.')
process.exit(0)

// ── What happens ─────────────────────────────────────────────────────────────────────────────────────────────────

/** Everybody knows everybody: each pair has its first text and its answer. Then they found a group, and one of them a channel. */
async function meetEverywhere(): Promise<Place[]> {
  const pairs = friends.flatMap((one, at) => friends.slice(at + 1).map((other) => [one, other] as const))
  for (const [one, other] of pairs) {
    await add(one.person.page, other.address)
    await write(one.person.page, 'Hello')
  }
  for (const [one, other] of pairs) {
    const { page } = other.person
    await row(page, titleOf({ people: [one] }, other)).click()
    await write(page, 'Hi')
  }
  const [founder, ...others] = friends as [Friend, ...Friend[]]
  const table = { name: 'Round table', people: friends }
  await foundGroup(founder.person.page, table.name)
  await Promise.all(others.map(({ person }) => joinGroup(person.page)))
  const news = { name: 'Harbour News', people: friends, voice: founder }
  const link = await publish(founder.person.page, news.name)
  await Promise.all(others.map(({ person }) => follow(person.page, link)))
  return [...pairs.map((people) => ({ people })), table, news]
}

function nameOf(friend: string): string {
  return `${friend.toLowerCase()}-at-sea`
}

function titleOf({ name, people }: Place, reader: Friend): string {
  return name ?? people.find((one) => one !== reader)!.address.slice(0, 6)
}

// The newest text, which may name somebody too, stands below the title.
function row(page: Page, hasText: string) {
  return page.locator('#contacts .contact', { has: page.locator('.title', { hasText }) })
}

async function openPlace(place: Place, reader: Friend): Promise<void> {
  const { page } = reader.person
  const hasText = titleOf(place, reader)
  await row(page, hasText).click()
  await page.locator('#chName', { hasText }).waitFor()
}

/** A username of somebody whom one knows opens the chat with them. */
async function leadsTo(seeker: Friend, sought: Friend): Promise<boolean> {
  const { page } = seeker.person
  const chat = page.locator('#chName', { hasText: titleOf({ people: [sought] }, seeker) })
  const card = page.locator('#mNameOpen')
  await openPlace(places.at(-1)!, seeker)
  await page.fill('#search', `@${nameOf(sought.name)}`)
  for (const until = Date.now() + SETTLE_MS; Date.now() < until;) {
    await page.click('#searchName')
    await chat.or(card.locator('.foot .btn')).first().waitFor()
    if (await chat.isVisible()) return true
    await card.locator('[data-close]').first().click()
  }
  return false
}

type Saying = Map<Place, Said[]>

async function live(me: Friend, round: number, said: Saying, until: number, chance: Chance): Promise<void> {
  const { person } = me
  const mine = places.filter(({ people, voice = me }) => people.includes(me) && voice === me)
  let open: Place | undefined
  let count = 0

  const say = async (onlyTexts = false): Promise<void> => {
    if (!open || !chance.below(4)) await openPlace(open = mine[chance.below(mine.length)]!, me)
    const isFile = !chance.below(12) && !onlyTexts
    const text = `${me.name} ${round}-${++count}.${isFile ? 'dat' : ''}`
    said.set(open, [...said.get(open) ?? [], { by: me, text, at: Date.now() }])
    note(me.name, `says in ${titleOf(open, me)}: ${text}`)
    if (isFile) await send(person.page, text)
    else await write(person.page, text)
  }
  const loseNetwork = async (): Promise<void> => {
    note(me.name, 'offline')
    await person.page.context().setOffline(true)
    await say(true)
    await sleep(chance.below(8000))
    await person.page.context().setOffline(false)
    note(me.name, 'online')
  }
  const restart = async (kill: boolean): Promise<void> => {
    note(me.name, kill ? 'browser killed' : 'browser closed')
    // A page that is closed keeps each text, but a file only once it was read.
    const mayLose = ({ by, text }: Said): boolean => by === me && (kill || text.endsWith('.dat'))
    for (const one of [...said.values()].flat()) one.cut ||= mayLose(one) && (await isUnsaved(person.page, one))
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

/** A busy machine may take longer to save, but never says before that something was sent. */
async function isUnsaved(page: Page, { text, at }: Said): Promise<boolean> {
  const age = Date.now() - at
  return age < UNSAVED_MS || (age < 10 * UNSAVED_MS && (await mark(page, text, 'msg.pending').count()) > 0)
}

/**
 * Where no relay can take it a file is refused at once, in a line of the chat, and picked once more. In a channel it waits beside the
 * words of its post.
 */
async function send(page: Page, name: string): Promise<void> {
  const file = { name, mimeType: 'application/octet-stream', buffer: randomBytes(100_000) }
  const refusals = page.locator('#log .sys')
  const beside = page.locator('#chPending .chip', { hasText: name })
  for (;;) {
    const before = await refusals.count()
    await page.setInputFiles('#fileInput', file)
    await bubble(page, name).or(beside).or(refusals.nth(before)).first().waitFor()
    if (await beside.isVisible()) {
      await page.click('#btnSend')
      await bubble(page, name).waitFor()
    }
    if (await bubble(page, name).count()) return
    await sleep(1000)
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

async function shown(place: Place, reader: Friend): Promise<Shown[]> {
  await openPlace(place, reader)
  return reader.person.page.locator('#log .msg:is(.me, .them)').evaluateAll((bubbles) => bubbles.map((one) => ({
    text: one.querySelector('.text, .fname')?.textContent ?? '', mine: one.classList.contains('me'), failed: one.classList.contains('failed'),
  })))
}

/** What is not as it should be in this round. Empty in the end: everything stands in all its chats once, and the texts in order. */
async function wrongs(round: number, said: Saying): Promise<string[]> {
  const chats = new Map<Friend, Map<Place, Shown[]>>()
  await Promise.all(friends.map(async (reader) => {
    const chat = new Map<Place, Shown[]>()
    chats.set(reader, chat)
    for (const place of places) if (place.people.includes(reader)) chat.set(place, await shown(place, reader))
  }))
  /** From the author's first text of the round on: an older one that comes once more stands out. */
  const seen = (place: Place, author: Friend, reader: Friend): Shown[] => {
    const side = chats.get(reader)!.get(place)!.filter(({ text, mine }) => mine === (author === reader) && text.startsWith(author.name))
    const first = side.findIndex(({ text }) => text.includes(` ${round}-`))
    return first < 0 ? [] : side.slice(first)
  }
  // A text may overtake a file, which goes once all of it lies on relays.
  const list = (all: readonly { text: string }[]): string => {
    const names = all.map(({ text }) => text)
    return [...names.filter((text) => !text.endsWith('.dat')), ...names.filter((text) => text.endsWith('.dat')).sort()].join(' ')
  }
  return places.flatMap((place) => place.people.flatMap((author) => {
    const sent = seen(place, author, author)
    const typed = (said.get(place) ?? []).filter(({ by, text, cut }) => by === author && (!cut || sent.some((one) => one.text === text)))
    const due = list(sent.filter(({ failed }) => !failed))
    return [
      ...(list(sent) === list(typed) ? [] : [`${author.name} said ${list(typed)}; the own chat shows ${list(sent)}`]),
      ...place.people.filter((reader) => reader !== author).flatMap((reader) => {
        const arrived = list(seen(place, author, reader))
        return arrived === due ? [] : [`${author.name} sent ${due}; ${reader.name} sees ${arrived} in ${titleOf(place, reader)}`]
      }),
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
