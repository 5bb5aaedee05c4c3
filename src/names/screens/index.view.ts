/** What the sheets of names and of money are made of. Late, as they are. */
export { clock, count, percent, roughly } from './figures.ts'
export { reasonText, waitText, warningTexts } from './reasons.ts'
export { head, line, makeSheet, type Sheet } from './sheet.view.ts'
export { isSynced, syncBlock } from './sync.view.ts'
export { withUnit } from './unit.view.ts'
