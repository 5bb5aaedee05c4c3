import { expect, test } from 'vitest'
import { sleep } from '../base/time.ts'
import { desktopRing, hideDesktopRing, plugRingShell } from './ring-window.ts'

test.each([
  ['a window of the shell', { linux: false }, ['show_call_ring', 'hide_call_ring']],
  ['one with the texts of the page', { linux: true }, ['zelna_lin_ring accept,decline,title', 'hide_call_ring']],
  ['an older shell only hints at something new', { linux: false, old: true }, ['show_call_ring', 'show_notify', 'hide_call_ring']],
  ['nothing, where somebody looks at the client', { linux: false, focus: true }, ['hide_call_ring']],
])('a call behind other windows raises %s', async (_case, { linux, old = false, focus = false }: { linux: boolean; old?: boolean; focus?: boolean }, commands) => {
  const said: string[] = []
  plugRingShell({
    linux,
    hasFocus: () => focus,
    async command(name, values: { texts?: object } = {}) {
      said.push([name, ...(values.texts ? [Object.keys(values.texts).sort().join()] : [])].join(' '))
      if (old && name === 'show_call_ring') throw new Error('unknown command')
    },
  })
  desktopRing()
  await sleep(0)
  hideDesktopRing()
  expect(said).toEqual(commands)
})
