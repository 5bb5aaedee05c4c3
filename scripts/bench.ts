/**
 * `npm run bench` prints one table: every figure beside one to compare it with, measured in the same run. It takes some
 * twenty minutes; `npm run bench core` runs one part.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { Plain } from './setting.ts'

const parts = [
  'text', 'page', 'saving', 'typing', 'use', 'absence', 'messaging', 'groups', 'channels', 'core', 'backup', 'codes', 'media',
  'photos', 'files', 'voice', 'calls', 'relay', 'updates', 'names',
]
const wanted = process.argv.slice(2)
for (const part of wanted.length ? wanted : parts) {
  const file = `scripts/bench/${part}.ts`
  if (!existsSync(file)) throw new Plain(`There is no ${file}. Parts: ${parts.join(', ')}`)
  const { status } = spawnSync(process.execPath, ['--import', 'tsx', file], { stdio: 'inherit' })
  if (status !== 0) console.error(`${part}: no figures`)
}
