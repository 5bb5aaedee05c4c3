import type { TextTable } from '../text.ts'

export const groups: TextTable = {
  'groupName.fallback': { ru: 'Группа', en: 'Group' },
}
