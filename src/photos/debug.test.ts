// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest'
import { SAVED_KEY, state } from '../state/state.ts'
import { driven } from './debug.view.ts'
import { closeSession, openSession, pe, peNewState } from './edits/session.ts'

afterEach(closeSession)

test('photos that a script adds to an open editor go where its batch was going', async () => {
  const target = { kind: 'saved', key: SAVED_KEY } as const
  openSession(peNewState({ ...target }))
  state.selected = 'b'.repeat(64)
  expect(await driven.peOpenForTest([])).toMatchObject({ open: true })
  expect(pe!.ctx).toEqual(target)
})
