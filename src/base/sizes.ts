import { numberLang } from './text.ts'

/** A figure that moves keeps its length: always so many digits behind the comma, or the point. */
export const fmtFixed = (value: number, digits: number): string =>
  value.toLocaleString(numberLang(), { minimumFractionDigits: digits, maximumFractionDigits: digits })

const UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte']

/** As people say it: "1.4 MB". */
export function fmtSize(bytes = 0): string {
  const step = bytes < 1024 ? 0 : Math.min(3, Math.floor(Math.log2(bytes) / 10))
  const amount = bytes / 1024 ** step
  return new Intl.NumberFormat(numberLang(), {
    style: 'unit', unit: UNITS[step]!, unitDisplay: step ? 'short' : 'long', maximumFractionDigits: step && amount < 10 ? 1 : 0,
  }).format(amount)
}
