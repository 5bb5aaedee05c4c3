import { playStorm } from './simulation/registry/storms.ts'
const [from, to, step = 1, show] = process.argv.slice(2).map(Number)
let bad = 0, n = 0
const b = performance.now()
for (let seed = from!; seed < to!; seed += step!) {
  const t = performance.now()
  const { faults, told } = await playStorm(seed).catch((error: Error) => ({ faults: [`ended: ${error.stack}`], told: [] as string[] }))
  n++
  if (faults.length) bad++
  if (show) console.log(told.join('\n'))
  if (faults.length || show) console.log(`seed ${seed} (${((performance.now() - t) / 1000).toFixed(1)} s): ${faults.slice(0, 4).join('; ').slice(0, 700)}`)
}
console.log(`${bad} of ${n} bad, ${((performance.now() - b) / n / 1000).toFixed(2)} s each`)
process.exit()
