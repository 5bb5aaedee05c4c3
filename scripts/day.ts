/**
 * `npm run day` lets nine people live with Zelna for a day of some twenty minutes, in nine browsers on seven relays, while browsers
 * are killed, networks lost, and relays die or lie; in the end everybody has to see what was sent to them, once and in each sender's
 * order. It plays one new seed; `npm run day 7 8 9` plays these three. PICTURES=folder keeps the diary, and what everybody saw when
 * something went wrong; SCENES='meet|call' plays only those whose names have one of these words, to look for a fault.
 */
import { appendFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '../src/base/errors.ts'
import { sleep } from '../src/base/time.ts'
import type { Built } from '../test/world.ts'
import { scenes } from './day/scenes.ts'
import { Town } from './day/town.ts'
import { buildFiles } from './deploy.ts'
import { onEnd } from './setting.ts'

/** What was said last may wait for a browser's, a relay's and a session's return. */
const SETTLE_MS = 240_000

const wanted = process.argv.slice(2).map(Number)
const seeds = wanted.length ? wanted : [Date.now() % 1_000_000]
const pictures = process.env['PICTURES']
const wantedScenes = new RegExp(process.env['SCENES'] ?? '')

const home = mkdtempSync(join(tmpdir(), 'zelna-built-'))
process.once('exit', () => rmSync(home, { recursive: true, force: true }))
let today: Town | undefined
onEnd(async () => today?.leave())
const built = { folder: home, startFiles: await buildFiles(home) }

const failed: number[] = []
for (const seed of seeds) {
  console.log(`\nSEED ${seed}`)
  if (!(await live(seed, built))) failed.push(seed)
}
if (failed.length) console.error(`\nFailed: npm run day ${failed.join(' ')}`)
else console.log('\nEverybody has what was sent to them.')
process.exit(failed.length ? 1 : 0)

async function live(seed: number, page: Built): Promise<boolean> {
  const town = today = await Town.open(seed, page)
  const broken: string[] = []
  const failedAt = async (scene: string, error: unknown): Promise<void> => {
    broken.push(`${town.clock()} ${scene}: ${messageOf(error)}`)
    town.tell(`FAILED: ${scene}: ${messageOf(error).split('\n', 4).join(' ')}`)
    await photograph(town, scene)
  }
  if (pictures) {
    mkdirSync(join(pictures, String(seed)), { recursive: true })
    town.listener = (line) => appendFileSync(join(pictures, String(seed), 'diary.txt'), `${line}\n`)
  }
  const storm = town.storm()
  for (const [name, scene] of Object.entries(scenes).filter(([one]) => wantedScenes.test(one))) {
    try {
      await scene(town)
      town.tell(name)
    } catch (error) {
      await failedAt(name, error)
      // The others may still show what else is wrong.
      await town.startAnew()
    }
  }
  town.isRough = false
  await storm
  const evening = Date.now()
  let wrong: string[]
  while ((wrong = await town.judge()).length && Date.now() - evening < SETTLE_MS) {
    for (const one of wrong) town.note('not yet', one)
    await sleep(2000)
  }
  if (wrong.length) await failedAt('What everybody has', new Error(wrong.join('\n')))
  await town.leave().catch((error: unknown) => broken.push(messageOf(error)))
  if (broken.length) console.error([...town.diary, '', ...broken].join('\n'))
  town.tell(broken.length ? 'The day went wrong.' : 'Good night.')
  return !broken.length
}

async function photograph({ seed, people }: Town, scene: string): Promise<void> {
  if (!pictures) return
  const folder = join(pictures, String(seed), scene.replaceAll(/\W+/g, ' '))
  mkdirSync(folder, { recursive: true })
  for (const { name, person } of Object.values(people)) {
    if (person.isOpen) await person.page.screenshot({ path: join(folder, `${name}.png`), timeout: 5000 }).catch(() => {})
  }
}
