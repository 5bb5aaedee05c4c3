/**
 * Under which name and icon this client shows itself where others may look: in notices, on a locked screen. While a disguise
 * is set, under those of the disguise.
 */
import { maskCfg, type Decoy } from './code.ts'
import { inTheirs } from './language.ts'
import { names } from './texts/names.ts'

export const DECOYS: readonly Decoy[] = ['gate', 'bp', 'cycle']

export interface Face {
  name: string
  icon: string
  /** What a press opens when no page is open. */
  home: string
  disguised: boolean
}

export function outerFace(): Face {
  const { app, h } = maskCfg() ?? {}
  return app && h && DECOYS.includes(app)
    ? { name: inTheirs(names[app]), icon: `/d/${app}/icon-192.png`, home: `/d/${app}/`, disguised: true }
    : { name: 'Zelna', icon: '/icon-192.png', home: '/', disguised: false }
}
