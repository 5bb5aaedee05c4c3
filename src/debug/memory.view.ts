/*
 * Builds the diagnosis section about memory, the saved record and the store behind it. Each call
 * to memory() takes fresh figures, and row() turns every reading into text at once, so a reading
 * that throws costs only its own row. Two rows are too dear for a repaint each second: the sizes
 * of the record's parts and the shell's own store figures. Both keep their last result and its
 * time in module variables, which outlive the section that shows them.
 */
import { shell, shellOffers } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { now, since } from '../base/time.ts'
import { liveObjects } from '../core/index.ts'
import { glassState } from '../glass/index.view.ts'
import { netDebug, nmSt, relays } from '../net/index.ts'
import { _memRing } from '../state/footprint.ts'
import { state } from '../state/state.ts'
import { saveStats, stateToInner, vaultCopy } from '../vault/index.ts'
import { count, MIB, row, yes, type Section } from './row.ts'

const SIZES_MS = 10_000
const STORE_MS = 5000

export function memory(): Section {
  // One snapshot serves the rows about saving, so their figures belong to the same moment. It is
  // read outside row(): a throw here would lose the whole section, not one row.
  const saves = saveStats()
  // performance.memory exists only in some browsers. Elsewhere the empty object leaves both names
  // undefined, and the heap row shows a dash.
  const { usedJSHeapSize, jsHeapSizeLimit } = (performance as { memory?: Record<string, number> }).memory ?? {}
  const pictures = [...document.images]
  // Four bytes a pixel at the natural size, however small the picture is drawn: 1000 × 500 counts
  // as 2,000,000 bytes. A picture that has not loaded has a natural size of 0 and adds nothing.
  const decoded = pictures.reduce((sum, { naturalWidth, naturalHeight }) => sum + naturalWidth * naturalHeight * 4, 0)
  return {
    title: t('dbg.memory_sect'),
    rows: [
      row(t('dbg.heap'), () => usedJSHeapSize && `${Math.round(usedJSHeapSize / MIB)} / ${Math.round(jsHeapSizeLimit! / MIB)} MB`),
      row(t('dbg.coreMemory'), () => {
        // The buffer is fetched anew at each reading, because growing a WebAssembly memory
        // detaches the old one, whose length then reads 0.
        const bytes = (globalThis as { __zelnaWasmMem?: WebAssembly.Memory }).__zelnaWasmMem?.buffer.byteLength
        return bytes && `${(bytes / MIB).toFixed(1)} MB`
      }),
      row(t('dbg.handles'), () => {
        // Largest first, for the top three; the sum still covers all kinds. Counts of 5, 2, 1 and
        // 1 give 9 and name the first three. With no live objects the row is a plain 0.
        const live = Object.entries(liveObjects()).sort(([, a], [, b]) => b - a)
        const top = live.slice(0, 3).map(([kind, n]) => `${kind}:${n}`).join(' ')
        return live.reduce((sum, [, n]) => sum + n, 0) + (top && ` (top3: ${top})`)
      }),
      row('DOM nodes', () => document.getElementsByTagName('*').length),
      row('LG2 layers', () => glassState() + (document.documentElement.classList.contains('no-lg2') ? ' · OFF' : '')),
      row('sampler', () => _memRing.map(([seconds, ...rest]) => `t+${seconds}:${rest.map((value) => (value < 0 ? '—' : value)).join('/')}`).join(' ') || null),
      row('images', () => `${pictures.length} · ≈${(decoded / MIB).toFixed(1)} MB decoded`),
      row('blob: URLs', () => `${document.querySelectorAll('[src^="blob:"]').length} in DOM`),
      row('channels/posts', () => {
        const all = <Entry>(held: Record<string, Entry>, length: (entry: Entry) => number): number => Object.values(held).reduce((sum, one) => sum + length(one), 0)
        const [posts, msgs] = [all(state.channels, (c) => c.posts.length), all(state.contacts, (c) => c.messages.length)]
        return `${count(state.channels)} / ${posts} · contacts ${count(state.contacts)} · msgs ${msgs}`
      }),
      row(t('dbg.vault'), () => [
        `${Math.floor(saves.vaultLen / 1024)} KB`, saves.b64 ? 'b64' : 'hex',
        `dirty ${yes(saves.dirty)}${saves.dirty ? ` (${Math.round(saves.dirtyAge / 1000)} ${t('dbg.sec')})` : ''}`,
        `coalesce ${t(saves.coalesce ? 'dbg.on' : 'dbg.off')}`, saves.wedged && 'WEDGED',
      ].filter(Boolean).join(' · ')),
      row(t('dbg.writes'), () => t('dbg.writesValue', { perMin: saves.perMin, mb: saves.mbPerMin, skipped: saves.skipped, total: saves.total })),
      row(t('dbg.lastWrite'), () => saves.total > 0
        && `${saves.lastMs} ms (ser / seal / store: ${saves.lastSplit.map(Math.round).join(' / ')})` || null),
      row(t('dbg.sections'), vaultSections),
      row(t('dbg.waiting'), () => {
        const { outbox, outFrames, pr, spool } = saves.queues
        return `outbox ${outbox} · outFrames ${outFrames} (pr ${pr}) · spool ${spool}`
      }),
      row('outFrames/spool/log', () => {
        const { outFrames, spool } = saves.queues
        // Counts the relays that have at least one ping on record, not the pings.
        return `${outFrames} / ${spool} / ${netDebug() ? relays.filter((relay) => nmSt(relay).pings.length).length : 'off'}`
      }),
      row(t('dbg.writers'), () => Object.entries(saves.writers).sort(([, a], [, b]) => b - a).map((pair) => pair.join(' ')).join(' · ') || null),
      row(t('dbg.store'), storeLine),
    ],
  }
}

let sizes = '—'
let sizedAt = 0

/** How much of the record each part takes. Measuring writes out the whole record, so it happens seldom. */
function vaultSections(): string {
  if (since(sizedAt) < SIZES_MS) return sizes
  // Time and dash are set before the measuring. If writing out or parsing throws, the dash stands
  // for the next ten seconds, instead of the same costly attempt at every repaint.
  sizedAt = now()
  sizes = '—'
  // Lengths are in characters, not bytes, and rounded down: 2,500 characters count as 2, and a
  // part under 1024 drops out. The eight largest remain.
  const parts = Object.entries(JSON.parse(stateToInner()) as Record<string, unknown>)
    .map(([name, part]) => [name, Math.floor(JSON.stringify(part ?? null).length / 1024)] as const)
    .filter(([, kb]) => kb > 0).sort(([, a], [, b]) => b - a).slice(0, 8)
  return sizes = `${parts.map(([name, kb]) => `${name} ${kb}`).join(' · ') || '0'} KB`
}

interface StoreFigures {
  size: number
  prevSize: number
  writes: number
  lastWriteMs?: number
  lastWriteBytes?: number
}
/**
 * Undefined until the shell has answered, and again after a failed request; storeLine() then
 * leaves these figures out.
 */
let _vstat: StoreFigures | undefined
let _vstatAt = 0

/** Where the record is written, and what a shell's file says of itself. */
function storeLine(): string {
  const ask = ['ZelnaVault.vaultStat', 'zelna_vault_stat'].find(shellOffers)
  if (ask && since(_vstatAt) > STORE_MS) {
    // Stamped before the call, so repaints do not ask again while the answer is under way. The
    // line below is built without waiting, so an answer shows at a later repaint.
    _vstatAt = now()
    shell()!.call(ask).then((answer) => void (_vstat = answer as StoreFigures), () => void (_vstat = undefined))
  }
  const { backend, acked, inflight } = saveStats()
  const kb = (bytes: number): number => Math.floor(bytes / 1024)
  return [
    backend, `ver ${vaultCopy._loadedV ?? '—'}`, `ack ${vaultCopy._ackV || acked}`, ...(inflight ? [t('dbg.inFlight')] : []),
    ...(_vstat ? [`${kb(_vstat.size)}/${kb(_vstat.prevSize)} KB`, `writes ${_vstat.writes}`] : []),
    ...(_vstat?.lastWriteBytes ? [`last ${_vstat.lastWriteMs} ms / ${kb(_vstat.lastWriteBytes)} KB`] : []),
  ].join(' · ')
}
