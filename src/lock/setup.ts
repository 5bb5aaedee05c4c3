/** Which passwords are set, in which steps, and what is wrong with what was typed. */
import { t } from '../base/text.ts'
import { checkPassStrength, NOT_TRIED } from '../vault/index.ts'
import { hasPanic, isMainPassword, isPanicPassword } from './panic.ts'

export type Step = 'choose' | 'cur' | 'device' | 'panic'

/** The account's first password, and with it an emergency one if wanted. */
export const FIRST: readonly Step[] = ['device', 'panic']
export const CHOOSE: readonly Step[] = ['choose']
/** Both ask for the current password: somebody at an open client must change neither. */
export const CHANGE_MAIN: readonly Step[] = ['choose', 'cur', 'device']
export const CHANGE_PANIC: readonly Step[] = ['choose', 'cur', 'panic']

export interface Typed {
  suCur: string
  suA: string
  suB: string
  suP: string
  suP2: string
}

/** Two slips of a finger, a forgotten capital, or a keyboard without accents must never lead from one password to the other. */
const LEAST_CHANGES = 3
const bare = (password: string): string => password.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase()

export function areAlike(one: string, other: string): boolean {
  const [a, b] = [bare(one), bare(other)]
  // How many letters must be put in, left out or replaced: row by row, from each beginning of `a` to each beginning of `b`.
  let row = Array.from({ length: b.length + 1 }, (_, at) => at)
  for (let i = 1; i <= a.length; i++) {
    const next = [i]
    for (let j = 1; j <= b.length; j++) {
      next.push(Math.min(row[j]! + 1, next[j - 1]! + 1, row[j - 1]! + (a[i - 1] === b[j - 1] ? 0 : 1)))
    }
    row = next
  }
  return row[b.length]! < LEAST_CHANGES
}

/** The words for the first thing that is wrong with this step, or null. The checks that derive a key come last. */
export async function faultOf(step: Step, steps: readonly Step[], typed: Typed): Promise<string | null> {
  switch (step) {
    case 'choose':
      return null
    case 'cur': {
      if (!typed.suCur) return t('ss.enterCur')
      const right = await isMainPassword(typed.suCur)
      return right === true ? null : t(right ? NOT_TRIED[right] : 'ss.wrongCur')
    }
    case 'device': {
      if (!typed.suA) return t('ss.enterDevPw')
      if (typed.suA !== typed.suB) return t('ss.devPwMismatch')
      const weak = checkPassStrength(typed.suA)
      if (weak) return weak
      if (steps === CHANGE_MAIN && typed.suA === typed.suCur) return t('ss.sameAsCur')
      // It is tried before the emergency one, which could then never be reached.
      const emergency = hasPanic() && (await isPanicPassword(typed.suA))
      return emergency ? t(emergency === true ? 'ss.sameAsPanic' : NOT_TRIED[emergency]) : null
    }
    case 'panic': {
      if (!typed.suP) return t('ss.enterEmergPw')
      if (typed.suP !== typed.suP2) return t('ss.pwMismatch')
      const weak = checkPassStrength(typed.suP)
      if (weak) return weak
      return areAlike(typed.suP, steps === FIRST ? typed.suA : typed.suCur) ? t('ss.tooAlike') : null
    }
    default:
      return step satisfies never
  }
}
