/** The one sheet that asks for the password of whatever leaves or comes. */
import { t } from '../base/text.ts'
import { closeModal, el, openModal } from '../kit/index.view.ts'
import { maskField } from '../lock/index.view.ts'
import { checkPassStrength } from '../vault/index.ts'
import type { PasswordQuestion } from './ports.ts'

const part = <T extends HTMLElement = HTMLElement>(id: string): T => el<T>(id)!
const FOCUS_MS = 60

let settle: ((pw: string | null) => void) | undefined

export function backupPassFlow(create: boolean, question: PasswordQuestion = {}): Promise<string | null> {
  // Whoever asked before has no answer to wait for any more.
  settle?.(null)
  const first = part<HTMLInputElement>('backA')
  const second = part<HTMLInputElement>('backB')
  const trouble = part('backErr')
  for (const field of [first, second]) {
    maskField(field)
    field.value = ''
  }
  trouble.textContent = ''
  part('backHint').hidden = part('backConfirmRow').hidden = !create
  part('backTitle').textContent = question.title ?? t(create ? 'back.pwTitle' : 'back.pwFile')
  part('backDesc').textContent = question.desc ?? t(create ? 'backup.desc' : 'back.descImport')
  const ok = part<HTMLButtonElement>('backOk')
  const cancel = part<HTMLButtonElement>('backCancel')
  const busy = (on: boolean): void => {
    ok.disabled = on
    // A new password is being set: too late to change one's mind.
    cancel.disabled = on && create
    part('backBusy').hidden = !on
  }
  busy(false)

  return new Promise((resolve) => {
    const done = settle = (pw) => {
      if (settle !== done) return
      settle = undefined
      // Not one second longer than needed: what follows takes minutes.
      first.value = second.value = ''
      closeModal('mBackup')
      resolve(pw)
    }
    const submit = async (): Promise<void> => {
      if (ok.disabled) return
      const pw = first.value
      const fault = faultOf(pw, create ? second.value : undefined)
      trouble.textContent = fault ?? ''
      if (fault) return
      if (question.check) {
        first.value = second.value = ''
        busy(true)
        const wrong = await question.check(pw)
        if (settle !== done) return
        busy(false)
        // Whoever has typed the next one meanwhile would read it as an answer to that.
        trouble.textContent = first.value ? '' : wrong
        if (wrong !== null) return first.focus()
      }
      done(pw)
    }
    ok.onclick = submit
    cancel.onclick = () => done(null)
    for (const field of [first, second]) {
      field.onkeydown = (event) => {
        if (event.key !== 'Enter' || event.isComposing) return
        event.preventDefault()
        void submit()
      }
    }
    openModal('mBackup')
    // A password manager may be at work in one of the fields already.
    setTimeout(() => part('mBackup').querySelector('input:focus') ?? first.focus(), FOCUS_MS)
  })
}

function faultOf(pw: string, repeated: string | undefined): string | null {
  if (!pw) return t('back.enterPw')
  if (repeated === undefined) return null
  return checkPassStrength(pw) ?? (pw === repeated ? null : t('ss.pwMismatch'))
}
