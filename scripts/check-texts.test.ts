/*
 * Tries the three text checks on small tables, without the real texts or languages. Where several
 * problems are expected, only the second word of each message is compared, which is the key, so
 * the rest of the wording is free to change.
 */
import { expect, test } from 'vitest'
import { missingKeys, sameButtons, wrongWords } from './check-texts.ts'

const texts = { 'addr.invalid': { ru: 'а', en: 'a' }, 'ks.lvl.tee': { ru: 'а', en: 'a' } }
const missing = (code: string) => missingKeys('x.ts', code, texts).map((line) => line.split(' ')[1])

test('finds a key without a text, whichever way it travels', () => {
  // The first two are reported because t or tr is called with them, though no family new. or
  // other. exists. addr.gone is only a value, and is found because addr. has texts.
  expect(missing("t('new.key'); tr(`other.key`); return { err: 'addr.gone' }; t(`sos.${x}`)"))
    .toEqual(['new.key', 'other.key', 'addr.gone', 'sos.…'])
  // `ks.lvl.` passes because a known key begins with it, and file.txt because no key begins with
  // file.
  expect(missing("import x from 'addr.js'; t('addr.invalid'); t(`ks.lvl.${level}`); open('file.txt'); at('x.y')")).toEqual([])
})

test('a language has the keys, the values and the marks of the others', () => {
  const table = {
    'a.plain': { ru: 'а {who}', en: 'a {who}' }, 'a.count': { ru: '{n}', en: '{n} min' }, 'a.marks': { ru: '<b>а</b>', en: '<b>a</b>' },
    'a.many': { ru: { one: '{n} а', few: 'а', many: 'а' }, en: { one: 'one', other: '{n}' } },
  }
  // {n} may be missing from one form of a plural, but a plain text like a.count must keep it.
  expect(wrongWords('uk', { 'a.plain': 'б {who}', 'a.count': '{n} хв', 'a.marks': '<b>б</b>', 'a.many': { one: 'б', few: '{n}', many: '{n}' } }, table)).toEqual([])
  // An empty plural takes no other values, since {n} is not compared there; it is caught
  // afterwards for having no forms.
  const wrong = wrongWords('uk', { 'a.plain': 'б {name}', 'a.count': 'хв', 'a.marks': 'б', 'a.many': {}, 'a.none': 'б' }, table)
  expect(wrong.map((line) => line.split(' ')[1])).toEqual(['a.plain', 'a.count', 'a.marks', 'a.many', 'a.none'])
})

test('the buttons of a dialog can be told apart', () => {
  const source = "uiConfirm(t('a.sure'), { danger: true, ok: t('a.revoke') })"
  // a.sure also says Anulo, but it is the question and not behind `ok:`, so it is not compared.
  expect(sameButtons('sq', { 'common.cancel': 'Anulo', 'a.revoke': 'Hiq', 'a.sure': 'Anulo' }, source)).toEqual([])
  expect(sameButtons('sq', { 'common.cancel': 'Anulo', 'a.revoke': 'Anulo' }, source)).toHaveLength(1)
})
