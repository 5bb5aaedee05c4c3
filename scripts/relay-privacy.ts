/**
 * Looks into a running relay as a thief of the machine would: does its disk, its log or its memory say whose queue or
 * mailbox is whose? Two people use it meanwhile. `tsx scripts/relay-privacy.ts 60` watches for an hour.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { enc, gConcat, hex } from '../src/base/bytes.ts'
import { sleep } from '../src/base/time.ts'
import { coreInit, randomBytes } from '../src/core/index.ts'
import { dayOf } from '../src/wire/index.ts'
import { Caller, dial, keyOf, TestAccount, TestMailbox, TestQueue } from '../relay/caller.ts'

/** In memory, what lies this close belongs to one record or one object. Further apart lie leftovers of different moments. */
const NEAR = 64
/** Disk and log keep the order in which things came: there no file may hold both halves of a pair. */
const ANYWHERE = Infinity
/** The largest piece of memory looked at in one go; pieces overlap, so that no pair is cut in two. */
const PIECE = 2 ** 26

type Kind = 'account' | 'address' | 'queue' | 'mailbox' | 'agreement key'
interface Trace {
  kind: Kind
  /** In every form in which it may have been kept. */
  forms: Uint8Array[]
}
export interface Report {
  /** Pairs that tie a person to a queue or a mailbox, with the bytes between the two. */
  findings: string[]
  /** How often each kind of trace was met, by place, and how often an account stood beside its own agreement key, as it
   * should: a search that meets nothing proves nothing. */
  met: Record<string, Partial<Record<Kind | 'control', number>>>
  log: string
}

const FORBIDDEN: readonly (readonly [Kind, Kind])[] = [
  ['account', 'queue'], ['account', 'mailbox'], ['address', 'queue'], ['address', 'mailbox'],
]
const CONTROL = ['account', 'agreement key'] as const

export async function watch(seconds: number, pace: number): Promise<Report> {
  await coreInit()
  const folder = await mkdtemp(join(tmpdir(), 'zelna-privacy-'))
  const config = join(folder, 'config.json')
  const data = join(folder, 'data')
  // Behind a proxy a relay learns addresses that are told apart from everything else in its memory.
  await writeFile(config, JSON.stringify({ data, port: 0, proxy: true }))
  const relay = spawn(
    process.execPath, ['--import', 'tsx', fileURLToPath(new URL('../relay/main.ts', import.meta.url)), '--config', config],
    { stdio: ['ignore', 'pipe', 'pipe'] },
  )
  const report: Report = { findings: [], met: {}, log: '' }
  relay.stderr.on('data', (some) => (report.log += some))
  try {
    const [line] = (await once(createInterface(relay.stdout), 'line')) as [string]
    const traces = await live(line, seconds, pace)
    searchMemory(relay, traces, report)
    relay.kill('SIGTERM')
    await once(relay, 'exit')
    search('log', enc(report.log), ANYWHERE, traces, report)
    for (const file of readdirSync(data, { recursive: true, withFileTypes: true })) {
      if (file.isFile()) search('disk', readFileSync(join(file.parentPath, file.name)), ANYWHERE, traces, report)
    }
    return report
  } finally {
    relay.kill('SIGKILL')
    await rm(folder, { recursive: true })
  }
}

/** Two people, each with a named and an anonymous connection, meet and write to each other. Returns all that names them. */
async function live(line: string, seconds: number, pace: number): Promise<Trace[]> {
  const relayKey = keyOf(line)
  const traces: Trace[] = []
  const note = (kind: Kind, bytes: Uint8Array) =>
    traces.push({ kind, forms: [bytes, enc(hex(bytes)), enc(Buffer.from(bytes).toString('base64'))] })

  const people = await Promise.all(['203.0.113.77', '198.51.100.44'].map(async (address) => {
    traces.push({ kind: 'address', forms: [enc(address)] })
    const account = new TestAccount()
    const queue = new TestQueue(relayKey)
    const connect = () => Caller.connect(dial(line, { 'x-forwarded-for': address }), relayKey)
    const [named, hidden] = await Promise.all([connect(), connect()])
    const publish = account.publish(1, Array.from({ length: 40 }, (_, i) => i + 1))
    await Promise.all([
      named.ask(publish),
      hidden.ask({ kind: 'Hello', anonymous: true }).then(() => hidden.ask(queue.register())),
    ])
    // Something for the log, with a key in it.
    await hidden.ask(gConcat(Uint8Array.of(99), queue.id, account.key))
    note('account', account.key)
    note('agreement key', publish.base.agreement)
    note('queue', queue.id)
    return { account, queue, named, hidden, inbox: [] as { box: TestMailbox; ackKey: Uint8Array; day: number }[] }
  }))

  const end = performance.now() + seconds * 1000
  const repeat = async (from: number, to: number, task: () => Promise<unknown>) => {
    for (let left = seconds * 1000; left > 0; left = end - performance.now()) {
      await task()
      const wait = ((from + Math.random() * (to - from)) * 1000) / pace
      await sleep(Math.min(wait, left))
    }
  }
  await Promise.all(people.flatMap((me, i) => {
    const peer = people[1 - i]!
    return [
      repeat(25, 45, () => me.named.ask({ kind: 'PrekeyCount', account: me.account.key })),
      repeat(60, 180, async () => {
        await me.named.ask({ kind: 'FetchBundle', account: peer.account.key })
        await me.hidden.ask(peer.queue.deposit(randomBytes(600)))
      }),
      repeat(20, 40, () => me.hidden.ask(me.queue.fetch(16_384, me.hidden.nextId - 1))),
      repeat(5, 30, async () => {
        const letter = { box: new TestMailbox(), ackKey: randomBytes(16), day: dayOf(Date.now()) }
        note('mailbox', letter.box.id)
        await me.hidden.mail({ kind: 'Deposit', envelope: letter.box.envelope(letter.day, randomBytes(400), letter.ackKey) })
        peer.inbox.push(letter)
      }),
      repeat(1.5, 3, async () => {
        const letters = me.inbox.splice(0, 9)
        const boxes = [...letters.map(({ box }) => box), ...Array.from({ length: 3 }, () => new TestMailbox())]
        await me.hidden.mail({ kind: 'Fetch', entries: gConcat(...boxes.map((box) => box.entry(relayKey))), padTo: 2043 })
        // Some stay unread, as with people: they are on the disk at the end.
        for (const { box, ackKey, day } of letters.filter(() => Math.random() < 0.7)) {
          const tag = box.envelope(day, randomBytes(17), ackKey).slice(35, 51)
          await me.hidden.mail({ kind: 'Ack', cell: { mailbox: box.id, day, opened: [{ tag, key: ackKey }] } })
        }
      }),
    ]
  }))
  return traces
}

function search(where: string, bytes: Uint8Array, near: number, traces: readonly Trace[], report: Report): void {
  const haystack = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  const wanted = traces.flatMap(({ kind, forms }) => forms.map((form) => ({ kind, form })))
  // Hundreds of traces in hundreds of megabytes: one pass, which stops only where two bytes begin one of them.
  const begins: (typeof wanted)[] = []
  for (const one of wanted) (begins[one.form[0]! * 256 + one.form[1]!] ??= []).push(one)
  const isBegin = Uint8Array.from({ length: 65_536 }, (_, pair) => (begins[pair] ? 1 : 0))
  const found: { kind: Kind; at: number; end: number }[] = []
  for (let at = 0; at + 1 < bytes.length; at++) {
    const pair = bytes[at]! * 256 + bytes[at + 1]!
    if (!isBegin[pair]) continue
    for (const { kind, form } of begins[pair]!) {
      const end = at + form.length
      if (end <= bytes.length && !haystack.compare(form, 0, form.length, at, end)) found.push({ kind, at, end })
    }
  }

  const met = (report.met[where] ??= {})
  const count = (what: Kind | 'control') => (met[what] = (met[what] ?? 0) + 1)
  found.forEach((one, i) => {
    count(one.kind)
    for (let next = i + 1; next < found.length && found[next]!.at - one.end < near; next++) {
      const other = found[next]!
      const is = (pair: readonly [Kind, Kind]) => pair.every((kind) => kind === one.kind || kind === other.kind)
      if (is(CONTROL)) count('control')
      if (FORBIDDEN.some(is)) report.findings.push(`${where}: ${one.kind} and ${other.kind}, ${other.at - one.end} bytes apart`)
    }
  })
}

/** All that the process can write to, as the system shows it. */
function searchMemory({ pid }: ChildProcess, traces: readonly Trace[], report: Report): void {
  const memory = openSync(`/proc/${pid}/mem`, 'r')
  try {
    for (const [, from, to] of readFileSync(`/proc/${pid}/maps`, 'utf8').matchAll(/^([0-9a-f]+)-([0-9a-f]+) rw/gm)) {
      for (let at = parseInt(from!, 16), end = parseInt(to!, 16); at < end; at += PIECE - NEAR) {
        const piece = Buffer.alloc(Math.min(PIECE, end - at))
        try {
          search('memory', piece.subarray(0, readSync(memory, piece, 0, piece.length, at)), NEAR, traces, report)
        } catch (error) {
          // Some ranges belong to devices and cannot be read.
          if ((error as NodeJS.ErrnoException).code !== 'EIO') throw error
        }
      }
    }
  } finally {
    closeSync(memory)
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const minutes = Number(process.argv[2] ?? 1)
  console.log(`Watching a relay for ${minutes} min.`)
  const { findings, met } = await watch(minutes * 60, 1)
  console.log('Met:', met)
  // Two leftovers may lie side by side in memory by chance, once; what a relay keeps together is found every time.
  console.log(findings.length ? findings.join('\n') : 'Nothing ties an account or an address to a queue or a mailbox.')
  process.exitCode = findings.length ? 1 : 0
}
