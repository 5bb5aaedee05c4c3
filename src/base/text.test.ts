import { afterEach, expect, test, vi } from 'vitest'
import { intlLang, lineOf, plCat, t, useLanguage } from './text.ts'

vi.mock('./texts/index.ts', () => ({
  texts: {
    'new': {
      ru: { one: 'Новое сообщение', few: 'Новых сообщения', many: 'Новых сообщений' },
      en: { one: 'New message', other: 'New messages' },
    },
    'hello': { ru: 'Привет, {who}! {mark}', en: 'Hello, {who}! {mark}' },
    'empty': { ru: '', en: 'not this' },
    'hollow': { ru: {}, en: {} },
  },
}))

afterEach(() => useLanguage('ru'))

test.each([
  ['ru', [1, 21, 101], 'Новое сообщение'],
  ['ru', [2, 3, 4, 22, -2], 'Новых сообщения'],
  ['ru', [0, 5, 11, 12, 14, 25, 111], 'Новых сообщений'],
  ['en', [1, 101], 'New message'],
  ['en', [0, 2, 5], 'New messages'],
  ['de', [1], 'New message'],
])('counts in %s: %j', (language, counts, text) => {
  useLanguage(language)
  for (const n of counts) expect(t('new', { n })).toBe(text)
})

test('a language comes as one file, and lacks what that lacks', () => {
  useLanguage('hr', { new: { one: 'Nova poruka', other: 'Nove poruke' } })
  expect([t('new', { n: 3 }), t('hello', { who: 'Ana' })]).toEqual(['Nove poruke', 'Hello, Ana! '])
  useLanguage('xx', { new: '?' })
  expect(t('new', { n: 1 })).toBe('Nova poruka')
})

test('French counts nothing as one', () => {
  expect([0, 1, 2, 100, 101].map((n) => plCat('fr', n))).toEqual(['one', 'one', 'other', 'one', 'one'])
})

test('values go in as they are, once, and a missing one leaves nothing behind', () => {
  expect(t('hello', { who: '{mark}<b>', mark: null })).toBe('Привет, {mark}<b>! ')
  expect(t('hello')).toBe('Привет, {who}! {mark}')
  expect(t('hello', {})).toBe('Привет, ! ')
})

test('words from right to left keep the marks around them in their places', () => {
  expect(t('hello', { who: 'דוד!', mark: 'x' })).toBe('Привет, \u2068דוד!\u2069! x')
  expect([lineOf('Вы: ', 'Привет!'), lineOf('Вы: ', 'שלום!'), lineOf('דוד: ', 'Hi!')]).toEqual(['Вы: Привет!', 'Вы: \u2068שלום!\u2069', 'דוד: \u2068Hi!\u2069'])
})

test('what every object inherits is neither a text nor a value', () => {
  expect(t('constructor')).toBe('constructor')
  expect(t('hollow')).toBe('hollow')
  expect(t('empty')).toBe('')
  expect(intlLang('me')).toBe('sr-Latn')
})
