import type { TextTable } from '../text.ts'

/** For languages whose dates engines do not know. Parted by blanks: a name has none. The week begins on Monday. */
export const dates: TextTable = {
  'date.months': {
    ru: 'января февраля марта апреля мая июня июля августа сентября октября ноября декабря',
    en: 'January February March April May June July August September October November December',
  },
  'date.monthsShort': {
    ru: 'янв. февр. мар. апр. мая июн. июл. авг. сент. окт. нояб. дек.',
    en: 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec',
  },
  'date.weekdays': {
    ru: 'понедельник вторник среда четверг пятница суббота воскресенье',
    en: 'Monday Tuesday Wednesday Thursday Friday Saturday Sunday',
  },
  'date.weekdaysShort': { ru: 'пн вт ср чт пт сб вс', en: 'Mon Tue Wed Thu Fri Sat Sun' },
}
