/** What people have beside what they say: their names, their money, and a friend whom their call for help must reach. */
import { readAmount } from '../../src/registry/money/index.ts'
import type { SimClient } from './client.ts'
import type { Chance } from './clock.ts'
import type { Person, World } from './world.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
/** Free of charge, and so few that some want the same. */
const LABELS = ['annabel', 'bertram', 'clarissa', 'dorothea']
const sumOf = (amounts: readonly string[]): number => amounts.reduce((sum, text) => sum + readAmount(text)!, 0)
const VOUCHER = '100'
const FEE = '0,01'

type Wallet = Awaited<ReturnType<SimClient['money']>>
interface Payment {
  memo: string
  by: Person
  to: Person
}

export class Belongings {
  /** Whom each name led to first. */
  readonly #owners = new Map<string, string>()
  /** What each of them read last. */
  readonly #answers = new Map<string, string>()
  /** To be paid by, once each. */
  #codes: { to: Person; code: string; check: string }[] = []
  readonly #payments: Payment[] = []
  /** In which somebody looks at their money. */
  readonly #wallets = new Map<SimClient, Wallet>()
  readonly #faults = new Set<string>()
  #notes = 0

  constructor(readonly world: World, readonly people: readonly Person[], readonly chance: Chance) {}

  /** Everybody enters a voucher, and it is kept. */
  async begin(vouchers: readonly string[]): Promise<void> {
    const kept = await this.#all(this.people.map(async ({ client }, at) => (await this.#wallet(client!)).enter(vouchers[at]!)))
    if (kept.some((one) => !one || 'err' in one)) throw new Error(`nobody takes a voucher: ${JSON.stringify(kept)}`)
    await this.world.pass(3 * MINUTE)
    for (let many = 0; many < 3; many++) await this.#all(this.people.map((person) => this.#handOut(person)))
  }

  /** What people ask for takes its time. Nothing for what did not come within a minute. */
  async #all<T>(works: readonly Promise<T>[]): Promise<(T | undefined)[]> {
    const answers: (T | undefined)[] = works.map(() => undefined)
    let left = works.length
    works.forEach((work, at) => void work.then((answer) => (answers[at] = answer), (error: Error) => this.world.tell(error.message)).finally(() => left--))
    await this.world.pass(left ? MINUTE : 0, () => !left)
    return answers
  }

  async #wallet(client: SimClient): Promise<Wallet> {
    const wallet = await client.money()
    this.#wallets.set(client, wallet)
    return wallet
  }

  /** One thing that somebody does with what they have. */
  deed(person: Person): void {
    const { chance, people } = this
    const dice = chance.whole(10)
    const label = chance.pick(LABELS)
    const to = chance.pick(people.filter((one) => one !== person))
    const deed = dice < 2 ? this.#take(person, label) : dice < 4 ? this.#find(person, label) : dice < 7 ? this.#handOut(person) : this.#pay(person, to)
    deed.catch((error: Error) => this.world.tell(`${person.name}: ${error.message}`))
  }

  async #take(person: Person, label: string): Promise<void> {
    this.world.tell(`${person.name} wants @${label}: ${JSON.stringify(await person.client!.names.take(label))}`)
  }

  async #find(person: Person, label: string): Promise<void> {
    const key = await person.client!.names.find(label)
    this.#answers.set(`${person.name}@${label}`, key)
    if (key.length < 64) return
    const whose = (owner: string): string => this.people.find((one) => one.key === owner)?.name ?? owner
    const known = this.#owners.get(label) ?? key
    this.#owners.set(label, known)
    if (known !== key) this.#faults.add(`@${label} leads ${person.name} to ${whose(key)}, and led to ${whose(known)}`)
  }

  async #handOut(person: Person): Promise<void> {
    const answer = await (await this.#wallet(person.client!)).receiveCode()
    if ('ok' in answer) this.#codes.push({ to: person, code: answer.code, check: answer.check })
  }

  async #pay(by: Person, to: Person): Promise<void> {
    const code = this.#codes.find((one) => one.to === to)
    if (!code) return
    this.#codes = this.#codes.filter((one) => one !== code)
    const wallet = await this.#wallet(by.client!)
    const memo = `payment ${this.#payments.length + 1}`
    this.#payments.push({ memo, by, to })
    const order = { ...code, amount: `${1 + this.chance.whole(30)}`, memo }
    const agree = async (ack: Parameters<Wallet['send']>[0]['ack'] = []): ReturnType<Wallet['send']> => {
      const answer = await wallet.send({ ...order, ack })
      return 'warn' in answer && answer.warn ? agree([...ack, answer.warn]) : answer
    }
    this.world.tell(`${by.name} pays ${to.name} ${order.amount}, ${memo}: ${JSON.stringify(await agree())}`)
  }

  /** What waits for a press gets one. */
  answer({ client }: Person): void {
    const wallet = client && this.#wallets.get(client)
    if (!wallet) return
    const { out, orphans } = wallet.state()
    for (const { id, st } of out) if (st === 'fail') void wallet.dismiss(id)
    if (orphans[0]) void wallet.reclaim(orphans[0].goal, ['recent_restore'])
  }

  /** Everybody looks at their money, and at whom each name leads to. */
  async look(): Promise<void> {
    const open = this.people.filter(({ client }) => client)
    await this.#all(open.map(async ({ client }) => (this.#wallets.has(client!) ? undefined : (await this.#wallet(client!)).watch(true))))
    for (const label of LABELS) await this.#all(open.map((person) => this.#find(person, label)))
    this.#notes = Math.max(0, ...await this.#all(open.map(({ client }) => client!.notes())).then((all) => all.map((one) => one ?? 0)))
  }

  faults(): string[] {
    return [...this.#faults, ...this.#names(), ...this.#money()]
  }

  #names(): string[] {
    return this.people.flatMap(({ name, key, client }) => LABELS.flatMap((label) => {
      const state = client?.names.own().find((one) => one.label === label)?.state
      const owner = this.#owners.get(label)
      const found = this.#answers.get(`${name}@${label}`)
      if (owner && owner !== found) return [`@${label} leads ${name} to ${found}`]
      const isOwner = owner === key
      if (isOwner !== (state === 'lease')) return [`@${label} is ${isOwner ? '' : 'not '}${name}'s, who reads: ${state}`]
      return state === 'registering' ? [`${name} waits for @${label}`] : []
    }))
  }

  #money(): string[] {
    const { people } = this
    const wallets = new Map(people.map((person) => [person, this.#wallets.get(person.client!)?.state()]))
    const balances = [...wallets.values()].map((state) => state?.balance)
    if (balances.some((balance) => !balance)) return ['somebody does not know their money']
    const there = sumOf(balances.flatMap((balance) => [balance!.total, balance!.dust, balance!.gifts_in]))
    const fees = (this.#notes - people.length) / 2 * readAmount(FEE)!
    const lacking = people.length * readAmount(VOUCHER)! - there - fees
    const wrong = this.#payments.flatMap(({ memo, by, to }) => {
      const sent = wallets.get(by)!.history.find((line) => line.memo === memo && line.dir === 'out')?.state
      const came = wallets.get(to)!.history.filter((line) => line.memo === memo && line.dir === 'in').length
      if (came > 1) return [`${memo} came ${came} times to ${to.name}`]
      if (sent && (sent === 'flight' || (sent === 'final') !== (came === 1))) return [`${memo} is ${sent} with ${by.name}, and came ${came} times to ${to.name}`]
      return []
    })
    return lacking ? [...wrong, `${lacking / readAmount('1')!} of all money are gone: ${JSON.stringify(balances)}`] : wrong
  }
}
