import { disguise } from '../../base/texts/disguise.ts'

/** Under the icon on the home screen, and over what a disguised client says to the system. */
export const names = {
  gate: disguise['set.disguise.gate']!,
  bp: disguise['set.disguise.bp']!,
  cycle: disguise['set.disguise.cycle']!,
}
