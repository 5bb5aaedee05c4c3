import type { PageFiles } from '../base/verified.ts'
import { moreWords } from './language.view.ts'

/** What the page itself knows of its files, for the loaders of late code. */
export const pageFiles: PageFiles = {
  importMap: () => document.querySelector('script[type="importmap"]')?.textContent,
  beside: moreWords,
  addScript: (path, integrity) => new Promise((resolve) => {
    const script = document.createElement('script')
    if (integrity) {
      script.integrity = integrity
      script.crossOrigin = 'anonymous'
    }
    script.onload = () => resolve(true)
    script.onerror = () => resolve(false)
    script.src = path
    document.head.append(script)
  }),
  preloaded: (name) => document.querySelector<HTMLLinkElement>(`link[rel="preload"][as="fetch"][href*="${name}"]`)?.href,
}
