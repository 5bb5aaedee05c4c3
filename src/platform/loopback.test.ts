/*
 * Checks when `healLoopback` asks the shell to hand its tokens out again: a loopback relay must be
 * known, none of them up, and the stored list must hold a loopback address without a token. The
 * network module is replaced by a small mutable relay list, and the shell's call by a counter.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { healLoopback } from './loopback.ts'

const net = vi.hoisted(() => ({ relays: [] as { url: string; up: boolean }[] }))
vi.mock('../net/index.ts', () => ({
  relays: net.relays,
  relayUp: ({ up }: { up: boolean }) => up,
  isLoopbackUrl: (url: string) => url.includes('127.0.0.1'),
  netTransportPlatform: () => false,
}))

const reseedLoopback = vi.fn()
beforeEach(() => {
  reseedLoopback.mockClear()
  device.plug(memoryStore())
  // Refilled in place, because the mock handed out this very array; the fresh objects also undo an
  // `up` that a test has set.
  net.relays.splice(0, 9, { url: 'wss://relay.example', up: true }, { url: 'ws://127.0.0.1:9', up: false })
  vi.stubGlobal('zelnaYgg', { reseedLoopback })
})
afterEach(() => vi.unstubAllGlobals())

test.each([
  ['a proxy that never let anybody in', 'wss://relay.example, ws://127.0.0.1:9?key=ab', 1],
  ['a token is there, so it is something else', 'ws://127.0.0.1:9?key=ab&tok=0123456789abcdef', 0],
  ['no proxy in the list', 'wss://relay.example', 0],
])('%s', (_case, stored, times) => {
  device.set('zelna_servers', stored)
  healLoopback()
  expect(reseedLoopback).toHaveBeenCalledTimes(times)
})

test('a proxy that works is left alone', () => {
  device.set('zelna_servers', 'ws://127.0.0.1:9')
  net.relays[1]!.up = true
  healLoopback()
  expect(reseedLoopback).not.toHaveBeenCalled()
})
