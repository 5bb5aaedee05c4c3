import { beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../../base/device.ts'
import { coreInit } from '../../core/index.ts'
import { clearRun, run } from '../../state/run.ts'
import { clearState, state } from '../../state/state.ts'
import { role } from '../role.ts'
import { keys } from '../secrets.ts'
import { jot, landed, mayShow, noteLanded, plugNote, takeNote } from './note.ts'

const [old, next] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)]
const found: string[] = []
plugNote('text', (name) => void found.push(name))

beforeEach(async () => {
  await coreInit()
  device.plug(memoryStore())
  clearRun()
  clearState()
  Object.assign(run, { _stateLoaded: true })
  Object.assign(role, { _lockRole: 'writer' })
  state.account = new Uint8Array(1)
})

/** What a start finds whose record is sealed with this key. */
function start(key: Uint8Array): string[] {
  found.length = state.noted = 0
  keys.vaultKey = key
  takeNote()
  return [...found]
}

test('what is said while a password is being set is there, whichever record the next start finds', () => {
  start(old)
  jot('text', 'before', {})
  keys.vaultKey = next
  jot('text', 'meanwhile', {})
  const note = device.get('zelna_note')!
  expect(start(old)).toEqual(['before', 'meanwhile'])
  device.set('zelna_note', note)
  expect(start(next)).toEqual(['before', 'meanwhile'])

  // Once the disk has the new one, nothing more is sealed for the old password.
  noteLanded(0, next.slice())
  jot('text', 'after', {})
  expect([start(old), device.get('zelna_note')!.includes(' ')]).toEqual([[], false])
})

test('what is said while the record under a new password lands opens with the old one no longer', () => {
  start(old)
  keys.vaultKey = next
  jot('text', 'meanwhile', {})
  noteLanded(0, next.slice())
  expect([start(old), start(next)]).toEqual([[], ['meanwhile']])
})

test('a text stands on no screen before the disk has it', async () => {
  start(old)
  let land!: (value: boolean) => void
  vi.spyOn(device, 'kept').mockReturnValueOnce(new Promise((resolve) => (land = resolve)))
  jot('text', 'said', {})
  expect([mayShow('said'), mayShow('another')]).toEqual([false, true])
  land(true)
  await landed('said')
  await Promise.resolve()
  expect(mayShow('said')).toBe(true)
})
