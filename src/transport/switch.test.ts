import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { deskModes } from '../desktop/network/agreement.ts'
import type { NetTransport } from '../net/index.ts'
import { chosenTransport, netTransportPersist } from './mode.ts'
import { agree, answered, plugModeEngine, setNetTransport, type Echo } from './switch.ts'

/** What the engine was asked, and how it answers when the test lets it. */
let asked: { mode: NetTransport; answer(echo?: Partial<Echo>): void }[]
beforeEach(() => {
  vi.useFakeTimers()
  device.plug(memoryStore())
  netTransportPersist('clearnet')
  asked = []
  plugModeEngine({
    push: (mode) => new Promise((resolve) => asked.push({ mode, answer: (echo) => resolve({ ok: true, eff: mode, ...echo }) })),
    agrees: () => true, line: () => '',
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
const turn = () => vi.advanceTimersByTimeAsync(10)

test('of switches in quick succession the last one counts, and no engine is asked for the ones between', async () => {
  const first = setNetTransport('auto')
  await turn()
  const others = [setNetTransport('ygg-only'), setNetTransport('clearnet'), setNetTransport('ygg-only')]
  // Its answer comes when others are wanted already.
  asked[0]!.answer({ eff: 'clearnet' })
  await first
  await turn()
  asked[1]!.answer()
  expect(await Promise.all(others)).toEqual(['auto', 'auto', 'ygg-only'])
  expect([asked.map(({ mode }) => mode), chosenTransport()]).toEqual([['auto', 'ygg-only'], 'ygg-only'])
})

test('the word of the engine holds, also when it comes late; a refusal keeps the choice', async () => {
  const run = setNetTransport('auto')
  await vi.advanceTimersByTimeAsync(1600)
  expect(await run).toBe('auto')
  asked[0]!.answer({ eff: 'clearnet', wire: 'classic' })
  await turn()
  expect([chosenTransport(), device.get('zelna_net_transport')]).toEqual(['clearnet', 'clearnet'])
  const next = setNetTransport('ygg-only')
  await turn()
  asked[1]!.answer({ ok: false, err: 'busy' })
  expect([await next, answered]).toMatchObject(['ygg-only', { ok: false, err: 'busy' }])
})

test('what an engine says of a refused switch shows no login of a proxy', async () => {
  const run = setNetTransport('auto')
  await turn()
  asked[0]!.answer({ ok: false, err: 'socks5://anna:secret@10.0.0.1:1080 refused' })
  await run
  expect(answered!.err).toBe('socks5://***@10.0.0.1:1080 refused')
})

test('an older desktop engine keeps the overlay up, and the page alone leaves the other relays out', async () => {
  const told: string[] = []
  vi.stubGlobal('zelnaShell', {
    platform: 'desktop',
    async call(_name: string, { mode }: { mode: string }) {
      told.push(mode)
      if (mode === 'ygg-only') throw new Error('unknown mode')
      return JSON.stringify({ mode })
    },
  })
  plugModeEngine(deskModes)
  netTransportPersist('ygg-only')
  await agree('ygg-only')
  expect([told, answered, deskModes.agrees('ygg-only'), device.get('zelna_tui_transport')]).toEqual([
    ['ygg-only', 'ygg'], { ok: true, eff: 'ygg-only', wire: 'ygg', pageOnly: true, err: 'unknown mode', req: 'ygg-only', at: Date.now() }, true, 'ygg',
  ])
})
