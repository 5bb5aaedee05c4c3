/** One sheet for a new channel and for one that is there. */
import { render, type TemplateResult } from 'lit-html'
import { el, openModal } from '../kit/index.view.ts'

export const SHEET = 'mChannel'

export function showSheet(title: string, body: TemplateResult, actions: TemplateResult): void {
  el('channelTitle')!.textContent = title
  render(body, el('channelBox')!)
  render(actions, el('channelActions')!)
  openModal(SHEET)
}
