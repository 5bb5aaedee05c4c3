import { expect, test, vi } from 'vitest'
import { dateParts, joined, type DateNames } from './dates.ts'

const names: DateNames = (key) => ({
  'date.months': 'jan feb mar apr maj jun jul aug sep oktombri nov dek', 'date.monthsShort': 'j f m a m j j a s okt. n d',
  'date.weekdays': 'e-hënë', 'date.weekdaysShort': 'hën mar mër enj pre sht die',
})[key]

test('a date in a language that the engine does not know has our names, not the system’s', () => {
  const at = new Date(2024, 9, 25)
  const write = (locale: string, options: Intl.DateTimeFormatOptions) => joined(dateParts(locale, options, names)(at))
  // Node knows them all; browsers do not.
  const supported = vi.spyOn(Intl.DateTimeFormat, 'supportedLocalesOf').mockReturnValue([])
  const [long, short, day] = [{ day: 'numeric', month: 'long', year: 'numeric' }, { day: 'numeric', month: 'short' }, { weekday: 'short' }] as const
  expect([write('sq', long), write('sq', short), write('sq', day), write('sq', { dateStyle: 'short' })])
    .toEqual(['25 oktombri 2024', '25 okt.', 'pre', '25/10/2024'])
  supported.mockRestore()
  expect(write('de', long)).toBe('25. Oktober 2024')
})
