/** Does its best: a step of the start that fails is told to the console and stops nothing else. */
import { messageOf } from '../base/errors.ts'

export async function guarded(name: string, step: () => unknown): Promise<void> {
  try {
    await step()
  } catch (error) {
    console.error(`Zelna: ${name} failed:`, messageOf(error))
  }
}
