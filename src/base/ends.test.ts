import { afterEach, expect, test, vi } from 'vitest'
import { Ends } from './ends.ts'

afterEach(() => void vi.useRealTimers())

test('whatever a room began ends with it, the last first, and one that fails keeps no other alive', () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const ends = new Ends()
  const heard: string[] = []
  ends.add(() => heard.push('first ends'))
  ends.own({ end: () => { throw new Error('stuck') } })
  ends.every(1000, () => heard.push('tick'))
  ends.after(1500, () => heard.push('once'))
  ends.after(5000, () => heard.push('too late'))
  ends.add(() => heard.push('last ends'))
  vi.advanceTimersByTime(2500)
  ends.end()
  ends.end()
  vi.advanceTimersByTime(60_000)
  expect(heard).toEqual(['tick', 'once', 'tick', 'last ends', 'first ends'])
})
