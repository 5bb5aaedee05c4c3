/** What the disk alone has to give for the work of a relay: `text` or `chunk`, how many, and a folder. Prints how many a second. */
import { copyFile, mkdir, open } from 'node:fs/promises'
import { join } from 'node:path'
import { randomBytes } from '../../src/core/index.ts'
import { MAX_FILE_ENVELOPE } from '../../src/wire/index.ts'
import { Store } from '../../relay/store.ts'

const [what, number, folder] = process.argv.slice(2) as [string, string, string]
const count = Number(number)
const IN_FLIGHT = 32
await mkdir(folder, { recursive: true })

async function store(): Promise<number> {
  const store = await Store.open(join(folder, 'store'))
  const since = performance.now()
  let next = 0
  await Promise.all(Array.from({ length: IN_FLIGHT }, async () => {
    // A label and the envelope itself, as a relay writes them.
    while (next++ < count) await store.commit([[35, 22], [17, 563]].map(([key, value]) => ({ key: randomBytes(key!), value: randomBytes(value!) })))
  }))
  const time = performance.now() - since
  await store.close()
  return time
}

async function copy(): Promise<number> {
  const [from, to] = [join(folder, 'from'), join(folder, 'to')]
  const file = await open(from, 'w')
  for (let i = 0; i < count; i++) await file.write(randomBytes(MAX_FILE_ENVELOPE))
  await file.close()
  const since = performance.now()
  await copyFile(from, to)
  const copied = await open(to, 'r+')
  await copied.sync()
  await copied.close()
  return performance.now() - since
}

console.log((count * 1000) / (what === 'text' ? await store() : await copy()))
