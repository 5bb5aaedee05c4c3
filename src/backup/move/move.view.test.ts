import { expect, test, vi } from 'vitest'
import { exportAccountOptical } from './move.view.ts'

const moveOut = vi.hoisted(() => vi.fn(async () => undefined))
const codes = vi.hoisted(() => ({ areHere: false }))
vi.mock('./move.ts', async (real) => ({ ...(await real<object>()), moveOut }))
vi.mock('../account/password.ts', () => ({ transferPassword: async () => 'Secret-Pass1' }))
vi.mock('../../vault/index.ts', async (real) => ({ ...(await real<object>()), amSecondary: () => false }))
vi.mock('../../optical/index.view.ts', async (real) => ({ ...(await real<object>()), warmCodes: async () => codes.areHere }))

test('this device stops only when it can show the code by which its account goes on', async () => {
  await exportAccountOptical()
  expect(moveOut).not.toHaveBeenCalled()
  codes.areHere = true
  await exportAccountOptical()
  expect(moveOut).toHaveBeenCalledOnce()
})
