/**
 * The page is written in fragments and served as one document.
 *
 *   page/index.html      the frame: head, order of the areas
 *   page/<area>.html     the static screens of one area
 *   page/<area>.css      their style, joined by one line in page/style.css
 *
 * A new area is one line in the frame: `<!-- include: area.html -->`. The order there is the order on the page, and it
 * counts: of two open sheets the later one lies on top. Three things are written for you:
 *
 *   data-i18n="key"      leave the element empty: the client writes the text before anybody sees it.
 *                        The same goes for -html, -ph (placeholder), -title and -aria. Never on an element with an icon.
 *   <!-- icon: name -->  one drawing of src/kit/icons.ts; <!-- mark --> is the product's own.
 *   script, style        none in fragments: the page's policy refuses them.
 */
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { texts } from '../src/base/texts/index.ts'
import { icons, mark } from '../src/kit/icons.ts'

const PAGE_DIR = fileURLToPath(new URL('../page/', import.meta.url))

/** The page's first script, as it is written. */
export const firstScript = (): string => readFileSync(join(PAGE_DIR, 'prepaint.js'), 'utf8')

const attributeOf: Record<string, string> = { ph: 'placeholder', title: 'title', aria: 'aria-label' }

/**
 * The whole document, with `%name%` places left for those who know the files, and what is wrong with it: the
 * development server says it and goes on, a build stops.
 */
export function assemblePage(folder = PAGE_DIR): { html: string; problems: string[] } {
  const problems: string[] = []
  const placed = new Set<string>()

  const include = (name: string): string => {
    const say = (problem: string) => void problems.push(`page/${name}: ${problem}`)
    if (placed.has(name)) say('is included twice')
    placed.add(name)
    let source = ''
    try {
      source = readFileSync(join(folder, name), 'utf8')
    } catch {
      say('is on the page but not in the folder')
    }
    return drawIcons(writeTexts(source, say, FIRST_SEEN.has(name)), say).replace(
      /^([ \t]*)<!-- include: ([\w-]+\.html) -->$/gm,
      (_line, indent: string, part: string) => include(part).trimEnd().replace(/^(?=.)/gm, indent),
    )
  }

  const html = include('index.html').replace('<!-- icons -->', iconSheet)
  for (const name of readdirSync(folder)) {
    if (name.endsWith('.html') && !placed.has(name)) problems.push(`page/${name}: add its line to page/index.html`)
  }
  return { html, problems }
}

/** Seen before any language is there. All else would come twice: every start fetches its words. */
const FIRST_SEEN = new Set(['index.html', 'splash.html'])

/** What is seen first speaks Russian; of the others it is only checked that they will speak. */
function writeTexts(html: string, say: (problem: string) => void, isFirst: boolean): string {
  return html.replace(/<\w+((?:\s+[\w:-]+(?:="[^"]*")?)*)\s*\/?>(?=([^]?))/g, (tag, attributes: string, next: string) => {
    let extra = ''
    let content = ''
    for (const [, kind, key] of attributes.matchAll(/\sdata-i18n(?:-(\w+))?="([^"]*)"/g)) {
      const entry = Object.hasOwn(texts, key!) ? texts[key!]!.ru : undefined
      if (typeof entry !== 'string') say(`${key} has no text: add its row to src/base/texts/`)
      const text = typeof entry === 'string' ? entry : key!
      if (kind === undefined || kind === 'html') {
        if (next !== '<') say(`leave the element of ${key} empty, its text comes from the table`)
        content = kind ? text : escape(text)
      } else if (attributeOf[kind]) {
        extra += ` ${attributeOf[kind]}="${escape(text)}"`
      } else {
        say(`data-i18n-${kind} means nothing`)
      }
    }
    if (!isFirst) return tag
    return (extra ? tag.replace(/\s*\/?>$/, (end) => extra + end) : tag) + content
  })
}

function drawIcons(html: string, say: (problem: string) => void): string {
  return html.replaceAll('<!-- mark -->', mark).replace(/<!-- icon: ([\w-]+) -->/g, (_mark, name: string) => {
    if (!Object.hasOwn(icons, name)) say(`no icon "${name}" in src/kit/icons.ts`)
    return `<svg class="icon" aria-hidden="true"><use href="#i-${name}"></use></svg>`
  })
}

/** One hidden drawing sheet in the page: icons need no request and take the colour of their text. */
function iconSheet(): string {
  const symbols = Object.entries(icons).map(([name, paths]) => `<symbol id="i-${name}" viewBox="0 0 24 24">${paths}</symbol>`)
  return `<svg id="icons" aria-hidden="true">${symbols.join('')}</svg>`
}

function escape(text: string): string {
  return text.replace(/[&<>"]/g, (char) => `&#${char.charCodeAt(0)};`)
}
