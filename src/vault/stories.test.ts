import { expect, test, vi } from 'vitest'
import { hex } from '../base/bytes.ts'
import { sleep } from '../base/time.ts'
import { Browser, type Tab } from '../../test/vault/tabs.ts'

/** More on request: STORIES=100. A failed one is played again by its seed: SEED=… */
const STORIES = Number(process.env.STORIES ?? 2)
const SEED = Number(process.env.SEED ?? Math.floor(Math.random() * 1e6))
const STEPS = 50

const isWriter = (tab: Tab): boolean => tab.run._stateLoaded && !tab.vault.amSecondary()

/** One account in up to three tabs, while its owner closes, hides and kills them, sets passwords and begins anew. */
class Story {
  readonly log: string[] = []
  readonly chrome = new Browser()
  readonly #disk = this.chrome.indexed.open.bind(this.chrome.indexed)
  /** What opens the records that had a password, by their salt. */
  readonly #keys = new Map<string, Uint8Array>()
  readonly #numbers = new Map<Tab, number>()
  /** What a save has answered for must never be less again. */
  #kept: Record<string, number> = {}
  #me = ''
  #gone = new Set<string>()
  #count = 0

  constructor(private state: number) {}

  chance(): number {
    this.state = (this.state * 1_103_515_245 + 12_345) & 0x7fffffff
    return this.state / 0x7fffffff
  }
  pick = <T>(list: readonly T[]): T => list[Math.floor(this.chance() * list.length)]!
  fail(why: string): never {
    throw new Error(`${why}\n${this.log.join('\n')}`)
  }
  say = (what: string, tab?: Tab): void => {
    if (tab && !this.#numbers.has(tab)) this.#numbers.set(tab, this.#numbers.size + 1)
    this.log.push(`${what} ${tab ? this.#numbers.get(tab) : ''}`)
  }
  get tabs(): Tab[] {
    return [...this.chrome.tabs]
  }

  async open(): Promise<void> {
    this.diskAnswers(true)
    const tab = await this.chrome.open()
    const { vault, state, run, core } = tab
    vault.plugVault({ abandonSessions: () => this.fail('a record that nobody put back counts as an old one') })
    let found = await vault.vaultBootPick()
    if (!found.err && found.wiped) {
      if (!(await vault.finishWipe())) return tab.close()
      found = await vault.vaultBootPick()
    }
    if (found.err) return this.fail(found.err)
    const secret = await vault.idbDeviceSecret()
    vault.adoptPick(found)
    const record = vault.parseRecord(found.raw)
    const key = record?.salt ? this.#keys.get(record.salt)!.slice() : secret
    Object.assign(vault.keys, { deviceSecret: secret, vaultKey: key, vaultSaltHex: record?.salt ?? null })
    if (record) vault.loadInner(vault.openRecord(record, key!))
    else state.account = core.account_new()
    vault.syncIdentity()
    run._stateLoaded = true
    await vault.awaitWriterRole()
    if (vault.amSecondary() && vault.vaultMoved() && !(await vault.rehydrateFromVault())) return void tab.reloads++
    if (isWriter(tab) && (await vault.saveAhead('boot'))) this.#me ||= state.myKey
    this.say(isWriter(tab) ? 'writes:' : 'reads:', tab)
  }

  diskAnswers(on: boolean): void {
    const refuse = (): never => { throw Object.assign(new Error('no'), { name: this.pick(['QuotaExceededError', 'UnknownError']) }) }
    Object.assign(this.chrome.indexed, { open: on ? this.#disk : refuse })
  }

  /** A page that asked for it is loaded anew. */
  async reload(): Promise<void> {
    for (let tab = this.tabs.find(({ reloads }) => reloads); tab; tab = this.tabs.find(({ reloads }) => reloads)) {
      this.say('reloads:', tab)
      await tab.close()
      await this.open()
    }
  }

  check(): void {
    const writer = this.tabs.find(isWriter)
    if (!writer) return
    if (this.#gone.has(writer.state.myKey)) this.fail('a wiped account is back')
    if (this.#me && writer.state.myKey !== this.#me) this.fail('another account took its place')
    for (const [name, value] of Object.entries(this.#kept)) if (!(writer.state.sendCtr[name]! >= value)) this.fail(`${name} is back at ${writer.state.sendCtr[name]}`)
  }

  async write({ vault, state }: Tab): Promise<void> {
    const name = this.pick(['a', 'b', 'c'])
    const value = (state.sendCtr[name] = ++this.#count)
    const how = this.pick(['saveAhead', 'saveAhead', 'saveNow', 'save'] as const)
    this.say(`${how} ${name} ${value}`)
    if ((await vault[how]('story')) !== true) return
    this.#kept[name] = value
    this.#me ||= state.myKey
  }

  async setPassword({ vault }: Tab): Promise<void> {
    const before = { ...vault.keys }
    const vaultKey = crypto.getRandomValues(new Uint8Array(32))
    const vaultSaltHex = hex(crypto.getRandomValues(new Uint8Array(16)))
    this.#keys.set(vaultSaltHex, vaultKey.slice())
    Object.assign(vault.keys, { vaultKey, vaultSaltHex })
    if (await vault.saveKeySwap()) return void (await vault.rotateDeviceSecret(null))
    Object.assign(vault.keys, before)
    vault.forgetBaseline()
    vault.saveNow('undone')
  }

  async wipe(tab: Tab): Promise<void> {
    if (this.#me) this.#gone.add(this.#me)
    this.#me = ''
    this.#kept = {}
    tab.vault.forgetKeys()
    tab.vault.removeDeviceTraces()
    tab.vault.markWipe()
    // Unless another tab has finished it meanwhile.
    const cleared = tab.vault.vaultClearNative().then(() => this.chrome.held.get('zelna_wipe_sw') === '1' && tab.vault.deleteIndexedStores())
    tab.vault.broadcastWipe()
    await cleared
    await tab.close()
    await sleep(20)
  }

  async step(): Promise<void> {
    const tab = this.pick(this.tabs)
    const writer = this.tabs.find(isWriter)
    const at = this.chance()
    if (!tab || (at < 0.1 && this.tabs.length < 3)) return this.open()
    if (at < 0.15) return this.say('closes:', tab), tab.close()
    if (at < 0.23) {
      this.say('the browser is killed')
      // What its key-value store then brings back may be old.
      if (this.chance() < 0.5) this.chrome.flush()
      await this.chrome.kill()
      return this.open()
    }
    if (at < 0.38) return this.say(tab.hidden ? 'seen:' : 'hidden:', tab), tab.show(tab.hidden)
    if (at < 0.45) return this.chrome.flush()
    if (at < 0.5) return sleep(this.chance() * 1500)
    if (at < 0.55) return this.say('the disk changes its mind'), this.diskAnswers(this.chance() < 0.5)
    if (at < 0.58) return this.say('wiped by:', tab), this.diskAnswers(true), this.wipe(tab)
    if (!writer) return sleep(100)
    if (at < 0.64) return this.say('a password by:', writer), this.setPassword(writer)
    return this.write(writer)
  }
}

test.each(Array.from({ length: STORIES }, (_, at) => SEED + at))('whatever happens to its tabs, an account keeps what was saved, and one tab writes (seed %i)', async (seed) => {
  const story = new Story(seed)
  for (let step = 0; step < STEPS; step++) {
    await story.step()
    await story.reload()
    if (story.tabs.filter(isWriter).length > 1) story.fail('two tabs write')
    story.check()
  }
  await story.open()
  for (const tab of story.tabs.slice(0, -1)) await tab.close()
  await vi.waitFor(async () => {
    await story.reload()
    expect(story.tabs.some(isWriter)).toBe(true)
  }, 10_000)
  story.check()
  await story.chrome.kill()
})
