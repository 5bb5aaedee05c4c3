/** Whether calls reach this device, and how quickly while nobody looks at it. */
import { device } from '../../base/device.ts'
import { markDirty } from '../../base/screens.ts'
import { el } from '../../kit/index.view.ts'
import { bgFast, setBgCalls } from '../../messaging/index.ts'
import { callsAllowed } from '../../net/index.ts'
import { check, control } from './switches.view.ts'

export function syncCalls(): void {
  check('callToggle', callsAllowed())
  el('bgCalls')?.toggleAttribute('hidden', !callsAllowed())
  for (const choice of choices()) choice.checked = choice.value === (bgFast() ? 'fast' : 'private')
}

const choices = (): HTMLInputElement[] => [...(el('bgCallsPick')?.querySelectorAll('input') ?? [])]

export function wireCallSettings(): void {
  control('callToggle')?.addEventListener('change', ({ target }) => {
    device.turn('zelna_calls', (target as HTMLInputElement).checked)
    syncCalls()
    // The open chat gets its button, or loses it.
    markDirty('chat', 'nav')
  })
  for (const choice of choices()) choice.addEventListener('change', () => choice.checked && setBgCalls(choice.value === 'fast' ? 'fast' : 'private'))
}
