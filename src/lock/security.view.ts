/** The security section of the settings: paints itself from what is stored, each time it is opened or something changed. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { el, showText } from '../kit/index.view.ts'
import { hasVault, rememberCfg, sessKeyWrite, setRememberCfg } from '../vault/index.ts'
import { paintMask, wireMask } from './disguise/section.view.ts'
import { passwordGate } from './gate.view.ts'
import { hasPanic } from './panic.ts'
import { openEmojiSetup, picturesChanged } from './pictures/enrol.view.ts'
import { emojiRec } from './pictures/record.ts'
import { ports } from './ports.ts'
import { autoLockCfg, LOCK_OFF, setAutoLockCfg } from './relock.ts'
import { securitySetup } from './setup.view.ts'
import { paintSos, wireSos } from './sos/sheet.view.ts'

export { openSosModal } from './sos/sheet.view.ts'

const part = <T extends HTMLElement = HTMLElement>(id: string): T => el<T>(id)!

export function renderSecurityTab(): void {
  if (!el('panicChange')) return
  const locked = hasVault()
  showText(part('panicChangeLabel'), locked ? 'set.change_passwords' : 'set.set_password')
  const panic = part('panicState2')
  panic.textContent = locked ? `${t('sec.emergency_pw')}: ${t(hasPanic() ? 'sec.state_set' : 'sec.state_unset').toLowerCase()}` : ''
  panic.classList.toggle('good', hasPanic())

  const pictures = emojiRec() !== null
  showText(part('emState'), pictures ? 'set.emoji_on' : 'sec.state_unset')
  part('emState').classList.toggle('good', pictures)
  showText(part('emBtn'), pictures ? 'set.emoji_remove' : 'set.emoji_setup')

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
  paintMask()
  paintSos()
  ports.paintShellRows?.()
}

function note(id: string, text: string): void {
  part(id).textContent = text
  part(id).hidden = !text
}

let isWired = false
/** By whoever needs it first: the settings, or the strip above the chats. */
export function wire(): void {
  if (isWired || !el('panicChange')) return
  isWired = true
  part('panicChange').addEventListener('click', () => void securitySetup().then(renderSecurityTab))
  const select = part<HTMLSelectElement>('autoLockSel')
  select.addEventListener('change', () => {
    const ms = Number(select.value) || LOCK_OFF
    setAutoLockCfg(ms)
    // A remembered key would stay usable for ever on a tab that is never closed.
    if (ms === LOCK_OFF && rememberCfg()) {
      setRememberCfg(false)
      renderSecurityTab()
      note('rememberNote', t('set.remember_needlock'))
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
  part('emBtn').addEventListener('click', openEmojiSetup)
  picturesChanged.on(renderSecurityTab)
  wireMask()
  wireSos()
  renderSecurityTab()
}

function closeGate(): void {
  part('rememberGate').hidden = true
  part('rememberGate').replaceChildren()
}

/** Somebody at an open client must not be able to leave it open for good. */
function openGate(): void {
  part('rememberGate').hidden = false
  passwordGate(part('rememberGate'), () => {
    closeGate()
    setRememberCfg(true)
    sessKeyWrite()
    renderSecurityTab()
  })
}
