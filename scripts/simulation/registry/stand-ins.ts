/** What a played relay has in the place of slow parts of its registry of names. */
import { fileURLToPath } from 'node:url'
import type { Plugin } from 'vite'
import * as field from '../../../src/registry/money/field.ts'

/** Each program begins with the same empty trees, which are slow to hash: one answers for all. */
const nodes = new Map<string, bigint>()
const numbers = {
  ...field,
  node(left: bigint, right: bigint): bigint {
    const name = `${left} ${right}`
    const known = nodes.get(name) ?? field.node(left, right)
    if (nodes.size < MOST_NODES) nodes.set(name, known)
    return known
  },
}
const MOST_NODES = 10_000

export const registryExternal = { 'played-numbers': numbers }

export const registryStandIns: Plugin = {
  name: 'registry-stand-ins', enforce: 'pre',
  resolveId(id, from) {
    if (id === './field.ts' && from?.endsWith('money/log.ts')) return { id: 'played-numbers', external: true }
    if (id === './proofs.ts' && from?.endsWith('src/registry/index.ts')) return fileURLToPath(new URL('./tree.ts', import.meta.url))
    return id.endsWith('money/checker.ts') || (id === './checker.ts' && from?.includes('/relay/names/money/')) ? fileURLToPath(new URL('./checker.ts', import.meta.url)) : undefined
  },
}
