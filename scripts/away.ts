/**
 * `npm run away` plays long absences, one for each line of its table: two to seven weeks, five to two hundred texts a day, chats new and
 * old. That takes hours; `npm run away 14 40 1000 both` plays one of them: days, texts a day, messages before, and who is away.
 */
import { spawn } from 'node:child_process'
import { availableParallelism } from 'node:os'
import { AWAY, playAway, type Away } from './simulation/away.ts'

const [days, texts, history, who] = process.argv.slice(2)
const nameOf = ({ days, texts, history, both }: Away): string[] => [`${days}`, `${texts}`, `${history}`, both ? 'both' : 'one']

if (days) {
  const began = performance.now()
  const { faults, ...counts } = await playAway({ days: Number(days), texts: Number(texts), history: Number(history), both: who === 'both' })
  const row = [days, texts, history, who ?? 'one', ...Object.values(counts), faults.join('; ') || 'no fault', `${Math.round((performance.now() - began) / 1000)} s`]
  console.log(`| ${row.join(' | ')} |`)
  process.exit(faults.length ? 1 : 0)
}

console.log('| days | texts a day | before | away | said | came to the reader alone | came | red | out of place | faults | took |\n|---|---|---|---|---|---|---|---|---|---|---|')
const waiting = [...AWAY]
await Promise.all(Array.from({ length: availableParallelism() }, async () => {
  for (let one = waiting.shift(); one; one = waiting.shift()) {
    const child = spawn(process.execPath, ['--import', 'tsx', 'scripts/away.ts', ...nameOf(one)], { stdio: 'inherit' })
    const code = await new Promise((resolve) => child.on('exit', resolve))
    if (code) process.exitCode = 1
  }
}))
