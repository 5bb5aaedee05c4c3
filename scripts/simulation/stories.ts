/** One process of `scripts/simulate.ts`: plays every `step`th seed from the first to the last and writes a line for each. */
import { play } from './play.ts'

const [first, end, step] = process.argv.slice(2).map(Number) as [number, number, number]
const alone = end - first === 1
for (let seed = first; seed < end; seed += step) {
  const { faults, told } = await play(seed)
  if (alone) console.log(told.join('\n'))
  if (faults.length) console.log(`seed ${seed}: ${faults.join('; ')}`)
  console.log('.')
}
