import type { PageFiles } from '../base/verified.ts'

/** What the page itself knows of its files, for the loaders of late code. */
export const pageFiles: PageFiles = {
  importMap: () => document.querySelector('script[type="importmap"]')?.textContent,
  preloaded: (name) => document.querySelector<HTMLLinkElement>(`link[rel="preload"][as="fetch"][href*="${name}"]`)?.href,
}
