import { closeModal, el, openModal } from '../../kit/index.view.ts'
import type { RiskQuestion } from '../ports.ts'

let _frResolve: ((saves: boolean) => void) | undefined

/** One question at a time: the next one takes the place of the one before, which is answered "no". */
export function askRisk(question: RiskQuestion): Promise<boolean> {
  if (!el('mFileRisk')) return Promise.resolve(true)
  _frResolve?.(false)
  el('frName')!.textContent = question.name
  el('frType')!.textContent = question.type
  el('frFrom')!.textContent = question.from
  el('frRisk')!.textContent = question.risk
  el('frSpoof')!.hidden = !question.isDisguised
  return new Promise((resolve) => {
    _frResolve = resolve
    openModal('mFileRisk')
    el('frCancel')?.focus()
  })
}

export function wireFileRisk(): void {
  const answer = (saves: boolean) => (): void => {
    closeModal('mFileRisk')
    _frResolve?.(saves)
    _frResolve = undefined
  }
  el('frOk')?.addEventListener('click', answer(true))
  el('frCancel')?.addEventListener('click', answer(false))
}
