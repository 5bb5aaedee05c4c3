/** Tells the person that this tab only reads: another one sends and saves. */
import { el } from '../kit/index.view.ts'

export function showRole(readOnly: boolean): void {
  el('tabBanner')?.classList.toggle('show', readOnly)
}
