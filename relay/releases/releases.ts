/**
 * Releases of the installed clients, from a folder that the operator fills: the publisher's word on them (`native.json` and
 * `native.sig`, passed on byte for byte), and beside it every file that it names by its hash. A client believes neither.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { open, readdir, readFile, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { bytesEq, dec, hex, HEX32 } from '../../src/base/bytes.ts'
import { sha256 } from '../../src/core/index.ts'
import type { RequestOf, Response } from '../../src/wire/index.ts'
import type { Handlers } from '../handlers.ts'
import { LITTLE } from '../shares.ts'

const MANIFEST = 'native.json'
const SIGNATURE = 'native.sig'
const MAX_MANIFEST = 16_384
const MAX_SIGNATURE = 1024
/** What one answer carries. A table of chunks is one chunk itself. */
const MAX_CHUNK = 65_024

interface Served {
  handle: FileHandle
  size: number
  chunk: number
}

export interface Release {
  sequence: number
  epoch: number
  id: Uint8Array
}

export class Releases {
  private constructor(
    private readonly manifest: { json: Uint8Array; signature: Uint8Array } | undefined, readonly current: Release | undefined,
    private readonly files: ReadonlyMap<string, Served>,
  ) {}

  /** Fails with a sentence for the operator when the folder does not hold what its manifest names. */
  static async open(folder: string | undefined): Promise<Releases> {
    if (!folder) return new Releases(undefined, undefined, new Map())
    const [json, signature] = await Promise.all([MANIFEST, SIGNATURE].map((name) => readFile(join(folder, name)))) as [Buffer, Buffer]
    if (json.length > MAX_MANIFEST || signature.length > MAX_SIGNATURE) throw new Error(`${MANIFEST} or ${SIGNATURE} is too large`)
    const content: unknown = JSON.parse(dec(json))
    const { seq, epoch } = content as { seq?: unknown; epoch?: unknown }
    if (!isCount(seq) || !isCount(epoch)) throw new Error(`${MANIFEST} needs the whole numbers "seq" and "epoch"`)
    const files = await openNamed(folder, namedIn(content))
    return new Releases({ json, signature }, { sequence: seq, epoch, id: sha256(json).slice(0, 16) }, files)
  }

  readonly handlers: Handlers<'ReleaseManifest' | 'ReleaseChunk'> = {
    ReleaseManifest: {
      only: 'anonymous', price: LITTLE,
      answer: ({ have }) => ({ kind: 'ReleaseManifest', manifest: bytesEq(have, this.current?.id) ? undefined : this.manifest }),
    },
    ReleaseChunk: { only: 'anonymous', price: { 'read byte': MAX_CHUNK }, answer: (request) => this.chunk(request) },
  }

  async close(): Promise<void> {
    await Promise.all([...this.files.values()].map(({ handle }) => handle.close()))
  }

  private async chunk({ file, index }: RequestOf<'ReleaseChunk'>): Promise<Response> {
    const echo = { kind: 'ReleaseChunk', file: file.slice(), index } as const
    const served = this.files.get(hex(file))
    const length = served ? Math.min(served.chunk, served.size - index * served.chunk) : 0
    if (!served || length <= 0) return echo
    const { buffer, bytesRead } = await served.handle.read(new Uint8Array(length), 0, length, index * served.chunk)
    // Somebody cut the file short since the start.
    return bytesRead === length ? { ...echo, data: buffer } : echo
  }
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

/** Every file that a manifest names, wherever in it, with the size of its chunks. */
function namedIn(value: unknown, found = new Map<string, number>()): Map<string, number> {
  if (typeof value !== 'object' || value === null) return found
  const { file, table, chunk } = value as Record<string, unknown>
  if (typeof file === 'string' && HEX32.test(file)) {
    if (!isCount(chunk) || chunk < 1 || chunk > MAX_CHUNK) throw new Error(`${MANIFEST}: "chunk" goes from 1 to ${MAX_CHUNK}`)
    found.set(file, chunk)
  }
  if (typeof table === 'string' && HEX32.test(table)) found.set(table, MAX_CHUNK)
  for (const inner of Object.values(value)) namedIn(inner, found)
  return found
}

async function openNamed(folder: string, named: ReadonlyMap<string, number>): Promise<Map<string, Served>> {
  const files = new Map<string, Served>()
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (!entry.isFile()) continue
    const path = join(folder, entry.name)
    const digest = createHash('sha256')
    for await (const part of createReadStream(path)) digest.update(part as Buffer)
    const name = digest.digest('hex')
    const chunk = named.get(name)
    if (chunk === undefined || files.has(name)) continue
    const handle = await open(path)
    files.set(name, { handle, chunk, size: (await handle.stat()).size })
  }
  const missing = [...named.keys()].filter((name) => !files.has(name))
  if (!missing.length) return files
  for (const { handle } of files.values()) await handle.close()
  throw new Error(`${folder} lacks ${missing.length} of the files that ${MANIFEST} names, or they were changed`)
}
