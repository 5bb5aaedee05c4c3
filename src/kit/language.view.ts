/**
 * The static screens speak the chosen language: one pass over their keys at start, and again on every switch. A page has one
 * language with it, and fetches another when that is chosen.
 */
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { toast } from '../base/screens.ts'
import { shell } from '../base/shell.ts'
import { I18N_DEFAULT, isLanguage, LANG, LANGS, spoken, t, useLanguage, type Words } from '../base/text.ts'
import { sriNamed, sriText } from '../base/verified.ts'

const LANG_KEY = 'zelna_lang'

/** Translates what lies inside `root`. Code that inserts markup with keys calls it for the container right after. */
export function applyI18n(root: ParentNode = document): void {
  const each = (attribute: string, write: (element: HTMLElement, text: string) => void) => {
    for (const element of root.querySelectorAll<HTMLElement>(`[${attribute}]`)) {
      write(element, t(element.getAttribute(attribute)!))
    }
  }
  // What already stands there is not laid out a second time.
  each('data-i18n', (element, text) => { if (element.textContent !== text) element.textContent = text })
  each('data-i18n-html', (element, text) => { element.innerHTML = text })
  each('data-i18n-ph', (element, text) => element.setAttribute('placeholder', text))
  each('data-i18n-title', (element, text) => { element.title = text })
  each('data-i18n-aria', (element, text) => element.setAttribute('aria-label', text))
  if (root === document) {
    document.querySelector('meta[name="description"]')?.setAttribute('content', t('meta.description'))
  }
  document.documentElement.lang = LANG
}

/** Gives a static element another text without values: it is translated like the one it had. */
export function showText(element: Element, key: string): void {
  element.setAttribute('data-i18n', key)
  element.textContent = t(key)
}

/** The stored choice, else the platform's language, else Russian. */
export function resolveLang(): string {
  const answers = [() => device.get(LANG_KEY), () => navigator.language.split('-')[0]!.toLowerCase()]
  for (const answer of answers) {
    try {
      const code = answer()
      if (isLanguage(code)) return code
    } catch {
      // An engine without a language has no answer.
    }
  }
  return I18N_DEFAULT
}

/** The words that a start will most likely want, asked for before the disk has said which language was chosen last. */
let ahead: { code: string; words: Promise<Words | undefined> } | undefined
export function speakAhead(): void {
  const code = resolveLang()
  ahead = { code, words: fetchWords(code, !!shell()) }
}

/** False when no words came: a start needs them as it needs its code. */
export async function startLang(): Promise<boolean> {
  // Without a network another one may be at hand.
  for (const code of new Set([resolveLang(), 'en', ...LANGS.map(([one]) => one)])) {
    // What a shell brings along speaks from the start.
    const words = await (ahead?.code === code ? ahead.words : fetchWords(code, !!shell()))
    if (!words) continue
    useLanguage(code, words)
    return true
  }
  return false
}

/** The words of rooms that come late. They wait for them, as for their code; not what looks inside before any word was said. */
let more: Promise<void> | undefined
export async function moreWords(): Promise<void> {
  if (!Object.keys(spoken).length) return
  // Into those that stand now, though another language may be chosen meanwhile.
  const beside = spoken
  const mine = (more ??= fetchMore(LANG).then((words) => void Object.assign(beside, words)))
  await mine.catch((error: unknown) => {
    // The next one tries again: the network may be back.
    if (more === mine) more = undefined
    throw error
  })
}
const fetchMore = async (code: string): Promise<Words> => JSON.parse(await sriText(sriNamed(`words-${code}-more`))) as Words

/** `whole`: also those of rooms that come late. */
export async function fetchWords(code: string, whole = false): Promise<Words | undefined> {
  try {
    const [words, others] = await Promise.all([sriText(sriNamed(`words-${code}-first`)), whole ? fetchMore(code) : {}])
    return { ...JSON.parse(words) as Words, ...others }
  } catch (error) {
    console.warn('Zelna: a language did not load:', messageOf(error))
    return undefined
  }
}

/** What code writes itself must be written again in the new language: the start names these steps, in their order. */
let repaints: readonly (() => void)[] = []
export function plugRelabels(steps: readonly (() => void)[]): void {
  repaints = steps
}

let asked = ''

/** Settles once the page speaks it. If its words do not come, all stays as it was, and the screen says so. */
export async function setLang(code: string): Promise<void> {
  if (!isLanguage(code)) return
  asked = code
  const words = await fetchWords(code, true)
  // Meanwhile somebody chose another one.
  if (asked !== code) return
  if (!words) return toast(t('common.notLoaded'))
  useLanguage(code, words)
  more = Promise.resolve()
  device.set(LANG_KEY, code)
  applyI18n()
  for (const repaint of repaints) {
    try {
      repaint()
    } catch (error) {
      console.warn('Zelna: relabel failed:', messageOf(error))
    }
  }
}
