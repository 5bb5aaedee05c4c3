import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, readFile, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { hex } from '../src/base/bytes.ts'
import { chainId, hasMoney, readGenesis, readMoney } from '../src/registry/index.ts'
import { encode } from '../src/wire/index.ts'
import { header } from '../src/wire/names/index.ts'
import { introduce } from '../relay/index.ts'
import { Chain, START } from '../relay/names/chain.fixture.ts'

const run = (...words: string[]) => promisify(execFile)(process.execPath, ['scripts/run.mjs', 'genesis', ...words]).then(({ stdout }) => stdout, ({ stderr }) => stderr as string)

test('seven operators found a registry of names with the lines of their relays, six do not, and names outlive one that is lost', async () => {
  const home = await mkdtemp(join(tmpdir(), 'zelna-genesis-'))
  try {
    const lines = await Promise.all(Array.from({ length: 8 }, (_, i) =>
      introduce({ data: join(home, `r${i}`), name: `wss://r${i}.example.org`, port: 9099, operator: `o${Math.min(i, 6)}`, limits: { keepMailDays: 60 } })))
    await writeFile(join(home, 'few'), lines.slice(1).join('\n'))
    expect(await run(join(home, 'few'))).toContain('names 6')
    await writeFile(join(home, 'links'), `# all of us\n${lines.join('\n')}\n`)
    const said = await run('--vouchers', '3', join(home, 'links'))
    const [name = '', codes = ''] = (await readdir(home)).filter((file) => file.startsWith('genesis-')).sort()
    // Whoever reads the codes has the money.
    expect([codes, (await stat(join(home, codes))).mode & 0o777, (await readFile(join(home, codes), 'utf8')).match(/^ZV1B/gm)?.length]).toEqual([`${name}.vouchers`, 0o600, 3])
    expect(said).toContain(name.replace('genesis-', 'registry '))
    const { file } = readGenesis(new Uint8Array(await readFile(join(home, name))))
    expect(file.table.map(({ weight }) => weight).sort()).toEqual([1000, 1000, 1000, 1000, 1000, 1000, 500, 500])

    await mkdir(join(home, 'old'))
    const chain = await new Chain(join(home, 'old', 'names')).open()
    await chain.add(START + 30)
    const last = encode(header, chain.state.head.block)
    await chain.close()
    const old = chainId(chain.genesis)
    const begun = `genesis-${hex(old).slice(0, 16)}`
    expect(await run('--from', join(home, 'old'), join(home, 'links'))).toContain(`${begun} is missing`)
    await writeFile(join(home, begun), chain.genesis)
    await run('--from', join(home, 'old'), join(home, 'links'))
    const [next = ''] = (await readdir(home)).filter((file) => file.startsWith('genesis-') && ![name, codes, begun].includes(file))
    const after = readGenesis(new Uint8Array(await readFile(join(home, next)))).file
    // Money is found by where it began.
    expect([after.older, readMoney(after).home]).toEqual([last, hasMoney(readMoney(readGenesis(chain.genesis).file)) ? old : undefined])
  } finally {
    await rm(home, { recursive: true })
  }
})
