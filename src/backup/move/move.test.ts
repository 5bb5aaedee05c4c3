import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { acquainted } from '../../core/people.fixture.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import { idbDeviceSecret, openRecord, saveAhead, storedRecord, vaultSettle } from '../../vault/index.ts'
import { tickets } from '../../vault/saving/tickets.ts'
import { emptyDevice } from '../../state/device.fixture.ts'
import { ANNA, knowAnna, PASSWORD, startHouse, takeDeviceKey, withFullDisk } from '../device.fixture.ts'
import { openAccount } from '../importing/record.ts'
import { moveOut, reactivateSource, transferSas } from './move.ts'
import { unpackAccount } from './payload.ts'

vi.mock('../../core/index.ts', async (load) => {
  const { quickDerivation } = await import('../../core/quick.fixture.ts')
  return { ...(await load<typeof import('../../core/index.ts')>()), argon2_derive_ex: quickDerivation }
})

beforeAll(startHouse)
beforeEach(async () => {
  emptyDevice()
  await takeDeviceKey()
  knowAnna(acquainted()[0])
  run._stateLoaded = true
  await saveAhead()
})

const atNextStart = async () => JSON.parse(openRecord((await storedRecord())!, (await idbDeviceSecret())!)) as Record<string, unknown>

describe('an account that moves by code', () => {
  it('goes on living in the copy alone, also after a power cut', async () => {
    const payload = await moveOut(PASSWORD) as Uint8Array
    // Before anybody sees the first code.
    expect([state.migrated, (await atNextStart())['migrated']]).toEqual([true, true])
    const received = JSON.parse(await unpackAccount(payload)) as { zelna: string }
    const opened = await openAccount(JSON.parse(received.zelna), PASSWORD)
    expect('inner' in opened && JSON.parse(opened.inner)).toMatchObject({ migrated: false, sendCtr: { [ANNA]: 3 } })
  })

  it.each([
    ['the disk does not take that it left', undefined, () => withFullDisk(tickets, () => moveOut(PASSWORD))],
    ['it is more than codes can carry', 'tooLarge', () => moveOut(PASSWORD, 500)],
  ])('stays here when %s', async (_why, outcome, move) => {
    expect([await move(), state.migrated, run._adopting]).toEqual([outcome, false, false])
    await saveAhead('again')
    await vaultSettle()
    expect((await atNextStart())['migrated']).toBe(false)
  })

  it('comes back only with new sessions', async () => {
    await moveOut(PASSWORD)
    await reactivateSource()
    await reactivateSource()
    expect(state).toMatchObject({ migrated: false, sessions: {}, outbox: [{ key: ANNA, ctrl: 'reinit' }] })
  })
})

it('the check code is the identity, in six digits', () => {
  const codes = [0, 1, 2].map((byte) => transferSas(new Uint8Array(32).fill(byte)))
  expect(codes.every((code) => /^\d{6}$/.test(code))).toBe(true)
  expect(new Set(codes).size).toBe(3)
})
