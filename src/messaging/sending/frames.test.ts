import { beforeEach, expect, test } from 'vitest'
import { clearRun } from '../../state/run.ts'
import { clearState } from '../../state/state.ts'
import { sealBatch } from './frames.ts'

beforeEach(() => {
  clearState()
  clearRun()
})

test('whoever types while a hundred frames are sealed sees each letter at once', async () => {
  const steps: string[] = []
  const work = (): void => {
    for (const end = performance.now() + 10; performance.now() < end;);
  }
  setTimeout(() => steps.push('letter'))
  await sealBatch('test', ['a', 'b', 'c'], (key) => {
    steps.push(key)
    work()
  })
  expect(steps).toEqual(['a', 'letter', 'b', 'c'])
})
