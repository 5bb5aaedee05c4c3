/** What the pages under /d/ have in common. None of them says whose they are. */
import { html, render, type TemplateResult } from 'lit-html'
import { dateParts, joined } from '../base/dates.ts'
import { device, type GuardedStore } from '../base/device.ts'
import { intlLang, type TextRow } from '../base/text.ts'
import { cameDisguised, opens } from './code.ts'
import { inTheirs, theirLanguage } from './language.ts'
import { frame } from './texts/frame.ts'

export const words = <Key extends string>(table: Record<Key, TextRow>) => (key: Key): string => inTheirs(table[key])

const own = words(frame)
const language = theirLanguage(frame['disp.drop'])

/** Names of their own, beside those of the client. */
const entries: GuardedStore = device

/** What somebody entered, kept on this device. */
export function kept<T>(key: string, empty: T): { all: T; keep(next: T): void } {
  let all = empty
  try {
    all = (JSON.parse(entries.get(key) ?? 'null') as T | null) ?? empty
  } catch {
    // A damaged entry: begin anew.
  }
  return {
    get all() {
      return all
    },
    keep(next) {
      if (!entries.set(key, JSON.stringify(next))) return alert(own('disp.full'))
      all = next
    },
  }
}

export const confirmDrop = (what: string): boolean => confirm(`${own('disp.drop')} ${what}`)

export function show(title: string, content: () => TemplateResult): () => void {
  document.title = title
  document.documentElement.lang = intlLang(language)
  if (language !== 'ru') {
    const manifest = document.querySelector<HTMLLinkElement>('link[rel=manifest]')
    if (manifest) manifest.href = `${language}.webmanifest`
  }
  const paint = (): void => void render(html`<header><h1>${title}</h1></header><main>${content()}</main>`, document.body)
  paint()
  return paint
}

/** A form whose first field may hold the code; anything else is what it looks like. */
export const submit = (take: (values: string[], form: HTMLFormElement) => void) => async (event: SubmitEvent): Promise<void> => {
  event.preventDefault()
  const form = event.currentTarget as HTMLFormElement
  const values = [...form.querySelectorAll('input')].map((field) => field.value.trim())
  // In place of this page: "back" must not lead here from there, nor the other way.
  if (await opens(values[0] ?? '')) {
    cameDisguised.note()
    return location.replace('/')
  }
  take(values, form)
}

export const dayOf = (at: number | Date): string => {
  const date = new Date(at)
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0')).join('-')
}
export const format = (at: number | Date, options: Intl.DateTimeFormatOptions): string =>
  joined(dateParts(intlLang(language), options, own)(at))
