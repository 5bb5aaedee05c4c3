/** How code that comes late is held against the page's own table, for whoever looks inside. */
import { dynSri, sriEnforced, sriPrefetch, sriScript } from './verified.ts'

export const open = {
  dynSri: (path: string) => dynSri(path) ?? null,
  sriEnforced,
}

export const driven = { sriPrefetch, sriScript }
