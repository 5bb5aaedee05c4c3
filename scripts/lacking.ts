/**
 * `npm run languages`: what each language still lacks. `npm run languages uk` prints the rows that are missing in one, with
 * English in the place of its words: put them into its file and translate.
 */
import { languages } from '../src/base/languages/index.ts'
import { LANGS } from '../src/base/text.ts'
import { allTexts } from './languages.ts'
import { Plain } from './setting.ts'

/** Rows that stay in two or three languages, for their English is good enough there. */
const FEW: Record<string, readonly string[]> = {
  'set.bglock_hint': ['uk'], 'set.bgrun': ['uk'], 'set.bgrun_hint': ['uk'], 'set.bgrun_ok': ['uk'],
  'weblink.title': [], 'weblink.body': [], 'weblink.open': [], 'weblink.fail': [],
}
/** The names of months and days, for languages that engines do not know. */
const OWN_DATES = ['mk', 'sq', 'eo', 'pcm', 'ha', 'yo', 'om', 'ig']

const lacking = (code: string): string[] => Object.keys(allTexts).filter((key) =>
  !Object.hasOwn(languages[code]!, key) && (FEW[key]?.includes(code) ?? true) && (OWN_DATES.includes(code) || !/^date\.(month|weekday)/.test(key)))

const quoted = (text: string): string => `'${text.replace(/[\\']/g, '\\$&').replaceAll('\n', '\\n')}'`

const [code] = process.argv.slice(2)
if (code && !languages[code]) throw new Plain(`Which language? One of ${Object.keys(languages).join(', ')}.`)
if (code) {
  for (const key of lacking(code)) {
    const { ru, en } = allTexts[key]!
    const forms = typeof en === 'string' ? quoted(en) : `{ ${Object.entries(en).map(([form, text]) => `${form}: ${quoted(text)}`).join(', ')} }`
    console.log(`  // ${(typeof ru === 'string' ? ru : Object.values(ru).join(' | ')).replaceAll('\n', '\\n')}\n  ${quoted(key)}: ${forms},`)
  }
} else {
  for (const [one, name] of LANGS.filter(([known]) => languages[known])) {
    const keys = lacking(one)
    const some = keys.slice(0, 3).join(', ')
    console.log(`${one.padEnd(4)} ${name.padEnd(14)} ${keys.length ? `lacks ${keys.length}: ${some}${keys.length > 3 ? '…' : ''}` : 'complete'}`)
  }
}
