import { make } from '../kit/index.view.ts'
import { dateSepLabel } from './times.ts'

/** The row between two days of a conversation, with its chip. */
export function dateSepNode(time: number): HTMLElement {
  const row = make('div', 'datesep')
  row.append(make('span', 'chip', dateSepLabel(time)))
  return row
}
