/**
 * `npm run simulate 10000` plays that many seeded stories of two clients on every processor and prints the seeds that
 * failed. `npm run simulate 1 315` tells the story of seed 315 from beginning to end.
 */
import { spawn } from 'node:child_process'
import { availableParallelism } from 'node:os'
import { createInterface } from 'node:readline'

const [stories = 1000, first = 0] = process.argv.slice(2).map(Number)
const processes = Math.min(stories, availableParallelism())
const began = performance.now()
let played = 0
let failed = 0
const report = (): void => {
  const minutes = (performance.now() - began) / 60_000
  console.log(`${played} stories, ${failed} failed; ${Math.round(played / minutes)} a minute`)
}
const progress = setInterval(report, 60_000)
await Promise.all(Array.from({ length: processes }, (_, i) => new Promise((resolve) => {
  const child = spawn(
    process.execPath, ['--import', 'tsx', 'scripts/simulation/stories.ts', String(first + i), String(first + stories), String(processes)],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  )
  createInterface(child.stdout).on('line', (line) => {
    if (line === '.') played++
    else console.log(line)
    if (line.startsWith('seed ')) failed++
  })
  child.on('exit', resolve)
})))
clearInterval(progress)
report()
if (failed || played < stories) process.exitCode = 1
