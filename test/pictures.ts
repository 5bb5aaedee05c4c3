/** `PICTURES=folder npm test`: what everybody saw at the moment when a test failed. */
import { mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { afterEach } from 'vitest'

const folder = process.env.PICTURES

if (folder) {
  mkdirSync(folder, { recursive: true })
  afterEach(async ({ task }) => {
    if (task.result?.state !== 'fail') return
    const { worlds } = await import('./world.ts')
    for (const { profile, page } of [...worlds].flatMap(({ people }) => people).filter(({ isOpen }) => isOpen)) {
      const path = join(folder, `${task.name} - ${basename(profile)}.png`.replaceAll(/[\\/:*?"<>|]/g, '_'))
      await page.screenshot({ path, timeout: 5000 }).catch(() => {})
    }
  })
}
