/**
 * `npx tsx scripts/simulation/registry/table.ts` plays all that a registry of names has to hold against, on every processor, and
 * prints a line for each play. It takes about an hour on eight idle cores; `… table.ts agreement races 100` plays two of them, with
 * a hundred seeds at most.
 */
import { spawn } from 'node:child_process'
import { availableParallelism } from 'node:os'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { coreInit } from '../../../src/core/index.ts'
import { playAgreement, type Setup } from './agreement.ts'
import { PLAYS } from './plays.ts'

interface Row extends Setup {
  seeds: number
}
/** Played once for each seed. With more than half of the signers lying two truths must be found, or the judge is blind. */
const AGREEMENTS: Record<string, Row[]> = {
  agreement: [{ signers: 4, seeds: 1000 }, { signers: 7, seeds: 1000 }, { signers: 100, seeds: 16 }],
  liars: [{ signers: 7, liars: 4, turns: 2, seeds: 1000 }],
}
/** From the end of a trouble to new final blocks: in half of the runs, and in all. */
const HEALED_S = [60, 240] as const

type Part = { seed: number; two: boolean; faults: string[]; healed: number[]; lines: number[]; claims: number }
const at = (sorted: readonly number[], part: number): number => Math.round(sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * part))] ?? 0)
const sorted = (numbers: readonly number[]): number[] => [...numbers].sort((a, b) => a - b)

async function playAll(row: Row): Promise<boolean> {
  const { signers, liars, seeds } = row
  const processes = Math.min(seeds, availableParallelism())
  const parts: Part[] = []
  await Promise.all(Array.from({ length: processes }, (_, first) => new Promise((resolve) => {
    const child = spawn(process.execPath, ['--import', 'tsx', fileURLToPath(import.meta.url), '--part', JSON.stringify(row), String(first), String(processes)], { stdio: ['ignore', 'pipe', 'inherit'] })
    createInterface(child.stdout).on('line', (line) => parts.push(JSON.parse(line) as Part))
    child.on('close', resolve)
  })))
  const split = parts.filter(({ two }) => two).length
  if (liars) {
    console.log(`${signers} signers, ${liars} of them lie: two truths found in ${split} of ${parts.length} seeds`)
    return parts.length === seeds && split > 0
  }
  const healed = sorted(parts.flatMap((part) => part.healed))
  const lines = sorted(parts.flatMap((part) => part.lines))
  const bad = parts.filter(({ faults }) => faults.length)
  console.log(`${signers} signers, under a third lie, ${parts.length} seeds of ${row.turns ?? 6} turns: ${bad.length} with faults; new final blocks ${at(healed, 0.5)} s after the trouble in half, `
    + `${at(healed, 1)} s in all; a line is final after ${at(lines, 0.5)} s in half, ${at(lines, 0.99)} s in 99 of 100; ${parts.reduce((sum, { claims }) => sum + claims, 0)} claims opened`)
  for (const { seed, faults } of bad.slice(0, 5)) console.log(`  seed ${seed}: ${faults.slice(0, 3).join('; ')}`)
  return parts.length === seeds && !bad.length && at(healed, 0.5) <= HEALED_S[0] && at(healed, 1) <= HEALED_S[1]
}

async function part(row: Row, first: number, step: number): Promise<void> {
  await coreInit()
  for (let seed = first; seed < row.seeds; seed += step) {
    const { faults, healed, lines, claims } = await playAgreement(seed, row)
    console.log(JSON.stringify({ seed, two: faults.some((fault) => fault.startsWith('two')), faults, healed, lines, claims } satisfies Part))
  }
}

const [first, ...others] = process.argv.slice(2)
if (first === '--part') {
  await part(JSON.parse(others[0]!) as Row, Number(others[1]), Number(others[2]))
  process.exit(0)
}
const most = Number(process.argv.at(-1)) || Infinity
const named = process.argv.slice(2).filter((name) => !Number(name))
const wanted = named.length ? named : [...Object.keys(AGREEMENTS), ...Object.keys(PLAYS)]
for (const name of wanted) {
  const began = performance.now()
  let holds = true
  for (const row of AGREEMENTS[name] ?? []) holds = (await playAll({ ...row, seeds: Math.min(row.seeds, most) })) && holds
  const { figures, faults } = (await PLAYS[name]?.(1)) ?? { figures: '', faults: [] }
  if (figures) console.log(figures)
  for (const fault of faults.slice(0, 5)) console.log(`  ${fault}`)
  holds &&= !faults.length
  console.log(`${name}: ${holds ? 'holds' : 'DOES NOT HOLD'} (${Math.round((performance.now() - began) / 1000)} s)`)
  if (!holds) process.exitCode = 1
}
process.exit()
