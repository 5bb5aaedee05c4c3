/** The security section of the settings: paints itself from what is stored, each time it is opened or something changed. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { el, make, showText } from '../kit/index.view.ts'
import { hasVault, rememberCfg, sessKeyWrite, setRememberCfg } from '../vault/index.ts'
import { maskedField } from './page.view.ts'
import { hasPanic, isMainPassword } from './panic.ts'
import { autoLockCfg, LOCK_OFF, setAutoLockCfg } from './relock.ts'
import { securitySetup } from './setup.view.ts'

const part = <T extends HTMLElement = HTMLElement>(id: string): T => el<T>(id)!

export function renderSecurityTab(): void {
  if (!el('panicChange')) return
  const locked = hasVault()
  showText(part('panicChangeLabel'), locked ? 'set.change_passwords' : 'set.set_password')
  const panic = part('panicState2')
  panic.textContent = locked ? `${t('sec.emergency_pw')}: ${t(hasPanic() ? 'sec.state_set' : 'sec.state_unset').toLowerCase()}` : ''
  panic.classList.toggle('good', hasPanic())

  const select = part<HTMLSelectElement>('autoLockSel')
  select.value = String(autoLockCfg())
  select.disabled = !locked
  showText(part('autoLockNote'), locked ? 'set.autolock_hint' : 'set.autolock.needpw')
  part('noPasswordHint').hidden = locked

  const toggle = part<HTMLInputElement>('rememberToggle')
  toggle.checked = locked && rememberCfg()
  toggle.disabled = !locked
  note('rememberNote', '')
  if (!locked) closeGate()
}

function note(id: string, text: string): void {
  part(id).textContent = text
  part(id).hidden = !text
}

export function wireSecurity(): void {
  if (!el('panicChange')) return
  part('panicChange').addEventListener('click', () => void securitySetup().then(renderSecurityTab))
  const select = part<HTMLSelectElement>('autoLockSel')
  select.addEventListener('change', () => {
    const ms = Number(select.value) || LOCK_OFF
    setAutoLockCfg(ms)
    // A remembered key would stay usable for ever on a tab that is never closed.
    if (ms === LOCK_OFF && rememberCfg()) {
      setRememberCfg(false)
      toast(t('set.remember_needlock'))
      renderSecurityTab()
    }
    toast(`${t('set.autolock')} · ${select.selectedOptions[0]?.textContent ?? ''}`)
  })
  const toggle = part<HTMLInputElement>('rememberToggle')
  toggle.addEventListener('change', () => {
    if (!toggle.checked) {
      setRememberCfg(false)
      closeGate()
      return renderSecurityTab()
    }
    // On only once the password was typed again.
    toggle.checked = false
    if (!hasVault()) return toast(t('set.remember_needpw'))
    if (autoLockCfg() === LOCK_OFF) {
      toast(t('set.remember_needlock'))
      return note('rememberNote', t('set.remember_needlock'))
    }
    openGate()
  })
  renderSecurityTab()
}

function closeGate(): void {
  part('rememberGate').hidden = true
  part('rememberGate').replaceChildren()
}

/** Somebody at an open client must not be able to leave it open for good. */
function openGate(): void {
  const field = maskedField()
  field.setAttribute('aria-label', t('sec.cur_pw'))
  field.placeholder = t('sec.cur_pw')
  const trouble = make('p', 'error')
  trouble.setAttribute('role', 'alert')
  const go = make('button', 'btn', t('em.continue'))
  go.type = 'button'
  const check = async (): Promise<void> => {
    if (go.disabled) return
    go.disabled = true
    const right = (await isMainPassword(field.value)) === true
    go.disabled = false
    field.value = ''
    if (right) {
      closeGate()
      setRememberCfg(true)
      sessKeyWrite()
      renderSecurityTab()
    } else {
      trouble.textContent = t('unlock.wrongPw')
      field.focus()
    }
  }
  go.addEventListener('click', () => void check())
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    if (!event.repeat) void check()
  })
  const line = make('div', 'withbtn')
  line.append(field, go)
  part('rememberGate').replaceChildren(line, trouble)
  part('rememberGate').hidden = false
  setTimeout(() => field.focus(), 120)
}
