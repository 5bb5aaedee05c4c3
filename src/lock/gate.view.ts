/** Somebody at an open client must not be able to change how it opens: the password is asked again. */
import { t } from '../base/text.ts'
import { make } from '../kit/index.view.ts'
import { NOT_TRIED } from '../vault/index.ts'
import { maskedField } from './page.view.ts'
import { isMainPassword } from './panic.ts'

const FOCUS_MS = 120

/** Fills the host; `next` follows the right password, once. */
export function passwordGate(host: HTMLElement, next: () => void): void {
  const field = maskedField()
  field.setAttribute('aria-label', t('sec.cur_pw'))
  // Short enough beside the button on a phone.
  field.placeholder = t('sec.device_pw')
  const trouble = make('p', 'error')
  trouble.setAttribute('role', 'alert')
  const go = make('button', 'btn', t('em.continue'))
  go.type = 'button'
  const check = async (): Promise<void> => {
    if (go.disabled) return
    go.disabled = true
    const right = await isMainPassword(field.value)
    go.disabled = false
    field.value = ''
    // Its sheet may have been closed meanwhile.
    if (!host.contains(field)) return
    if (right === true) return next()
    trouble.textContent = t(right ? NOT_TRIED[right] : 'unlock.wrongPw')
    field.focus()
  }
  go.addEventListener('click', () => void check())
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    void check()
  })
  const line = make('div', 'withbtn')
  line.append(field, go)
  host.replaceChildren(line, trouble)
  setTimeout(() => field.focus(), FOCUS_MS)
}
