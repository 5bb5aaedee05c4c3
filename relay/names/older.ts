/** A network that lost its signers begins anew, and keeps the names and the money that it had. */
import { access, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { bytesEq, enc, hex } from '../../src/base/bytes.ts'
import { readGenesis } from '../../src/registry/index.ts'
import { decode, encode } from '../../src/wire/index.ts'
import { header, type Header } from '../../src/wire/names/index.ts'
import { recordKey, Store, type Change } from '../store.ts'
import { head } from './messages.ts'

/** Each registry has a store of its own: two never mix. */
export const storeOf = (folder: string, chain: Uint8Array): string => join(folder, hex(chain.subarray(0, 8)))

/** Names by key, by bucket and by owner; notes, nullifiers and their edges. What belongs to the old blocks stays behind. */
const KINDS = ['n', 'k', 'o', 'mv', 'ms', 'mx', 'me']
const AT_ONCE = 1000

/** Fills a new store from that of the older network, if it stands at the very block that the new one names. Else others have it. */
export async function inherit(to: Store, folder: string, genesis: Uint8Array): Promise<void> {
  const { older } = readGenesis(genesis).file
  if (!older || to.get(recordKey('h'))) return
  const { chain } = decode(header, older)
  const place = storeOf(folder, chain)
  if (!(await access(place).then(() => true, () => false))) return
  const from = await Store.open(place)
  try {
    const known = from.get(recordKey('h'))
    if (!known || !showTheSame(decode(head, known).header, decode(header, older))) return
    for (const kind of KINDS) {
      for await (const some of from.entries(enc(kind))) {
        const changes = some.map(([key, value]): Change => ({ key: Uint8Array.from(key), value: Uint8Array.from(value) }))
        for (let at = 0; at < changes.length; at += AT_ONCE) await to.commit(changes.slice(at, at + AT_ONCE))
      }
    }
  } finally {
    await from.close()
  }
}

/** Payments may have gone on where no name changed. */
const showTheSame = (one: Header, other: Header): boolean =>
  (['namesRoot', 'notesRoot', 'encRoot', 'nullifiersRoot'] as const).every((root) => bytesEq(one[root], other[root]))

/** The last line that signers stood behind in any registry of this relay, which has to be stopped. */
export async function newestBlock(folder: string): Promise<Uint8Array> {
  const blocks: Header[] = []
  for (const name of await readdir(folder).catch(() => [])) {
    if (!/^[0-9a-f]{16}$/.test(name)) continue
    const store = await Store.open(join(folder, name))
    const known = store.get(recordKey('h'))
    if (known) blocks.push(decode(head, known).header)
    await store.close()
  }
  const newest = blocks.sort((a, b) => b.slot - a.slot)[0]
  if (!newest) throw new Error(`${folder} holds no registry of names`)
  return encode(header, newest)
}
