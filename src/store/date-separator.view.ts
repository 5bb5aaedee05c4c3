import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { make } from '../kit/index.view.ts'
import { dateSepLabel, dayKey } from './times.ts'

const loadedLabel = (time: number): string =>
  dayKey(time) === dayKey(now()) ? t('chan.loadedToday') : t('chan.loadedOn', { day: dateSepLabel(time) })

/** The row between two days of a conversation, with its chip. `loaded`: of what follows only that day is known. */
export function dateSepNode(time: number, loaded = false): HTMLElement {
  return lineNode(loaded ? loadedLabel(time) : dateSepLabel(time))
}

/** Between messages, and about those that follow. */
export function lineNode(text: string): HTMLElement {
  const row = make('div', 'datesep')
  row.append(make('span', 'chip', text))
  return row
}
