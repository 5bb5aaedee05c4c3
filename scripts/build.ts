/** `npm run build`: the folder to serve, for relays of one's own. */
import { deployPage } from './deploy.ts'
import { flagsFor } from './flags.ts'
import { Plain } from './setting.ts'

const lines = (process.env.RELAYS ?? '').split(/[\s,]+/).filter(Boolean)
if (!lines.length) {
  throw new Plain('Name the relays of this page, as they print themselves when they start: RELAYS="wss://relay.example.org?key=…" npm run build')
}
await deployPage('dist', flagsFor(lines))
console.log('Ready to serve: dist/')
for (const line of lines) {
  const { protocol, hostname, host } = new URL(line)
  if (protocol !== 'ws:' || /^(127\..*|(.+\.)?localhost)$/.test(hostname)) continue
  console.log(`A page that is served over TLS cannot reach ${protocol}//${host}. Behind a proxy start that relay with --name wss://${hostname}.`)
}
