/** The one sheet that sets and changes both passwords, a step at a time. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { closeModal, el, openModal, showText } from '../kit/index.view.ts'
import { hasVault, mayChange } from '../vault/index.ts'
import { maskField } from './page.view.ts'
import { hasPanic } from './panic.ts'
import { setDevicePassword, setEmergencyPassword } from './passwords.ts'
import { offerSosAfterPanic } from './sos/sheet.view.ts'
import { CHANGE_MAIN, CHANGE_PANIC, CHOOSE, faultOf, FIRST, type Step, type Typed } from './setup.ts'

const FIELDS = ['suCur', 'suA', 'suB', 'suP', 'suP2'] as const
const BUTTONS = ['suCancel', 'suBack', 'suSkip', 'suNext', 'suOk'] as const
const part = <T extends HTMLElement = HTMLElement>(id: string): T => el<T>(id)!
const field = (id: string): HTMLInputElement => part<HTMLInputElement>(id)
const button = (id: string): HTMLButtonElement => part<HTMLButtonElement>(id)

/** Completes when the sheet closes, whatever was set. */
export function securitySetup(): Promise<void> {
  if (!mayChange()) return Promise.resolve()
  return new Promise((resolve) => openSheet(resolve))
}

function openSheet(done: () => void): void {
  const first = !hasVault()
  let steps: readonly Step[] = first ? FIRST : CHOOSE
  let at = 0
  let busy = false

  const close = (): void => {
    for (const id of FIELDS) field(id).value = ''
    closeModal('mSecSetup')
    done()
  }

  const show = (): void => {
    const step = steps[at]!
    const last = at === steps.length - 1
    for (const section of part('mSecSetup').querySelectorAll<HTMLElement>('[data-step]')) section.hidden = section.dataset.step !== step
    part('suErr').textContent = ''
    button('suBack').hidden = at === 0
    button('suNext').hidden = last || step === 'choose'
    button('suOk').hidden = !last || step === 'choose'
    button('suSkip').hidden = !(first && step === 'panic')
    const focus = { cur: 'suCur', device: 'suA', panic: 'suP', choose: '' }[step]
    if (focus) setTimeout(() => part('mSecSetup').querySelector('input:focus') ?? field(focus).focus(), 60)
  }
  const go = (next: readonly Step[], step: number): void => {
    steps = next
    at = step
    show()
  }

  /** One check or change at a time: each derives keys, which takes a moment and much memory. */
  const work = async (task: () => Promise<void>): Promise<void> => {
    if (busy) return
    busy = true
    part('suErr').textContent = ''
    for (const id of BUTTONS) button(id).disabled = true
    for (const id of ['suNext', 'suOk']) button(id).textContent = t('sec.checking')
    try {
      await task()
    } finally {
      busy = false
      for (const id of BUTTONS) button(id).disabled = false
      button('suNext').textContent = t('common.next')
      button('suOk').textContent = t('common.done')
    }
  }
  const sound = async (): Promise<boolean> => {
    const typed = Object.fromEntries(FIELDS.map((id) => [id, field(id).value])) as unknown as Typed
    const fault = await faultOf(steps[at]!, steps, typed)
    part('suErr').textContent = fault ?? ''
    return fault === null
  }

  /** A change that did not happen has said why, and the sheet stays for another try. */
  const commit = async (emergency?: string): Promise<void> => {
    const set = steps === CHANGE_PANIC
      ? await setEmergencyPassword(field('suP').value)
      : await setDevicePassword(field('suA').value, emergency)
    if (!set) return
    if (steps !== CHANGE_PANIC) toast(t(first ? 'sec.main_set' : 'sec.main_changed'))
    close()
    if (emergency || steps === CHANGE_PANIC) offerSosAfterPanic()
  }
  const next = (): Promise<void> => work(async () => {
    if (await sound()) go(steps, at + 1)
  })
  const finish = (): Promise<void> => work(async () => {
    // Nobody has to invent one: an empty step is left out, as "Skip" does.
    if (first && !field('suP').value && !field('suP2').value) return commit()
    if (await sound()) await commit(first ? field('suP').value : undefined)
  })

  for (const id of FIELDS) {
    const input = field(id)
    maskField(input)
    input.value = ''
    input.onkeydown = (event) => {
      if (event.key !== 'Enter' || event.isComposing) return
      event.preventDefault()
      void (button('suNext').hidden ? finish() : next())
    }
  }
  part('suPanicStays').hidden = !hasPanic()
  showText(part('suALabel'), first ? 'sec.device_pw' : 'sec.new_pw')
  part('panicState').textContent = first ? '' : t(hasPanic() ? 'panic.setNow' : 'panic.notSet')
  showText(part('suPanicState'), hasPanic() ? 'sec.state_set' : 'sec.state_unset')
  showText(button('suPickPanic'), hasPanic() ? 'sec.panic_change' : 'sec.panic_set')
  button('suPickMain').onclick = () => go(CHANGE_MAIN, 1)
  button('suPickPanic').onclick = () => go(CHANGE_PANIC, 1)
  button('suCancel').onclick = () => void (busy || close())
  button('suBack').onclick = () => void (busy || (at === 1 && steps !== FIRST ? go(CHOOSE, 0) : go(steps, at - 1)))
  button('suNext').onclick = () => void next()
  button('suOk').onclick = () => void finish()
  button('suSkip').onclick = () => void work(() => commit())
  openModal('mSecSetup')
  show()
}
