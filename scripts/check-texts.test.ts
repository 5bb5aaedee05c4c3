import { expect, test } from 'vitest'
import { missingKeys } from './check-texts.ts'

const texts = { 'addr.invalid': { ru: 'а', en: 'a' }, 'ks.lvl.tee': { ru: 'а', en: 'a' } }
const missing = (code: string) => missingKeys('x.ts', code, texts).map((line) => line.split(' ')[1])

test('finds a key without a text, whichever way it travels', () => {
  expect(missing("t('new.key'); tr(`other.key`); return { err: 'addr.gone' }; t(`sos.${x}`)"))
    .toEqual(['new.key', 'other.key', 'addr.gone', 'sos.…'])
  expect(missing("import x from 'addr.js'; t('addr.invalid'); t(`ks.lvl.${level}`); open('file.txt'); at('x.y')")).toEqual([])
})
