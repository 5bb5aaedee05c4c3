/** `npm run build`: the folder to serve, for relays of one's own. */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { brotliCompressSync } from 'node:zlib'
import { foreignRules } from '../src/registry/index.ts'
import { knownNames } from './checkpoint.ts'
import { deployPage } from './deploy.ts'
import { flagsFor } from './flags.ts'
import { releaseKey } from './release.ts'
import { Plain } from './setting.ts'

const lines = (process.env.RELAYS ?? '').split(/[\s,]+/).filter(Boolean)
if (!lines.length) {
  throw new Plain('Name the relays of this page, as they print themselves when they start: RELAYS="wss://relay.example.org?key=…" npm run build')
}
const key = releaseKey()
const { GENESIS } = process.env
if (GENESIS && !existsSync(GENESIS)) throw new Plain(`GENESIS=${GENESIS}: there is no such file. It is the one that your relays were given with --genesis.`)
const genesis = GENESIS ? new Uint8Array(readFileSync(GENESIS)) : undefined
// The file says which registry its network has. Of the first one a page needs no newer word: it steps there from the beginning.
const isFirst = !!genesis && Buffer.from(genesis.subarray(0, 8)).toString() === 'ZEVIVED1'
const foreign = genesis && !isFirst && foreignRules(genesis)
if (foreign) throw new Plain(`GENESIS=${GENESIS}: ${foreign}`)
await deployPage('dist', flagsFor(lines), { releaseKey: key, isFirst, names: genesis && (isFirst ? Promise.resolve({ genesis }) : knownNames(genesis, lines)) })
// Packed with more patience than a server has while somebody waits. Not the page: its name outlives its content.
for (const name of readdirSync('dist/assets').filter((file) => /\.(js|json|css|wasm)$/.test(file))) {
  writeFileSync(`dist/assets/${name}.br`, brotliCompressSync(readFileSync(`dist/assets/${name}`)))
}
// By it older files are told from those of this release, whatever times a copy gave them.
writeFileSync('dist/files.txt', readdirSync('dist/assets', { recursive: true, encoding: 'utf8' }).map((name) => `assets/${name.replaceAll('\\', '/')}\n`).join(''))
console.log('Ready to serve: dist/')
if (!key) {
  console.log('Nobody signed it, which will do for a trial: so that devices refuse a page that others changed, make a key once with '
    + '`openssl genpkey -algorithm ed25519 -out release.pem`, keep it off the server, and build with RELEASE_KEY=release.pem.')
}
for (const line of lines) {
  const { protocol, hostname, host } = new URL(line)
  if (protocol !== 'ws:' || /^(127\..*|(.+\.)?localhost)$/.test(hostname)) continue
  console.log(`A page that is served over TLS cannot reach ${protocol}//${host}. Behind a proxy start that relay with --name wss://${hostname}.`)
}
