import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** What an automated check finds on the topmost sheet or menu, or on the whole page without one. Empty: nothing. */
export async function barriersOf(page: Page): Promise<string[]> {
  // The card of a message that just came lies over the head of a phone for some seconds.
  await page.waitForFunction(() => !document.querySelector('.incard'))
  // Colours are compared when everything has arrived.
  await page.evaluate(() => Promise.allSettled(document.getAnimations()
    .filter((one) => one.effect?.getTiming().iterations !== Infinity).map((one) => one.finished)))
  const { violations } = (await page.evaluate(`${axe}; axe.run({
    include: [...document.querySelectorAll('.modal.show, .msgmenu')].at(-1) ?? document,
    // A notice may be fading.
    exclude: '.toast',
  }, {
    runOnly: ['wcag2a', 'wcag2aa', 'wcag21aa', 'wcag22aa'],
  })`)) as AxeResults
  return violations.flatMap(({ id, nodes }) => nodes.map(({ target, any }) => `${id}: ${target.join(' ')} ${any[0]?.message ?? ''}`))
}

/** What sticks out at the sides of the screen, or is cut off without dots. */
export function overflowOf(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const top = [...document.querySelectorAll('.modal.show, .msgmenu')].at(-1) ?? document.body
    return [...top.querySelectorAll<HTMLElement>('*')]
      .filter((one) => one.checkVisibility({ visibilityProperty: true }) && !one.closest('.clip, .spoken, svg'))
      .filter((one) => {
        const { left, right } = one.getBoundingClientRect()
        const cut = getComputedStyle(one).overflowX !== 'visible' && one.scrollWidth > one.clientWidth + 1
        return right > innerWidth + 1 || left < -1 || (cut && !one.matches('input, textarea'))
      })
      .map((one) => `${one.tagName}#${one.id}.${one.className} ${one.textContent?.slice(0, 30)}`)
  })
}

/** Words that go on in the next line, for they found no room in theirs. */
export function brokenWordsOf(page: Page, within = 'body'): Promise<string[]> {
  return page.evaluate((root) => {
    const found: string[] = []
    const texts = document.createTreeWalker(document.querySelector(root)!, NodeFilter.SHOW_TEXT)
    const range = document.createRange()
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      if (!text.parentElement!.checkVisibility({ visibilityProperty: true }) || text.parentElement!.closest('.spoken, .mono')) continue
      for (const { 0: word, index } of text.data.matchAll(/\p{L}+/gu)) {
        // Behind a soft hyphen the first letter also counts the stroke at the end of the line before.
        range.setStart(text, index + Number(text.data[index - 1] === '\u00ad'))
        range.setEnd(text, index + word.length)
        if (new Set([...range.getClientRects()].map(({ bottom }) => Math.round(bottom))).size > 1) found.push(word)
      }
    }
    return found
  }, within)
}
