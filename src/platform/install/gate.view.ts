/**
 * On a phone's browser the client asks to be installed before anything else: there its storage is the safest. It only covers
 * the start, which goes on below, and can always be passed.
 */
import { html, nothing, render } from 'lit-html'
import { t } from '../../base/text.ts'
import { copyText, el, onIos } from '../../kit/index.view.ts'
import { acctBorn } from '../../store/index.ts'
import { inShell } from '../shell.ts'
import { wayToInstall } from './environment.view.ts'
import { askToInstall, installed, promptCame, promptHeld } from './prompt.ts'

export const gateActive = (): boolean => el('installGate') !== null

/**
 * Does nothing in a shell, when a gate is already up, or when `wayToInstall` finds no way.
 * Otherwise one `paint` draws every state from `done`, `copied` and `promptHeld()`, and whatever
 * changes one of them calls it again.
 */
export function showInstallGate(): void {
  const way = inShell() || gateActive() ? undefined : wayToInstall()
  if (!way) return
  const gate = document.createElement('div')
  gate.id = 'installGate'
  // Its ground is the brand's in every look, and so are its buttons.
  gate.dataset.look = 'default'
  gate.setAttribute('role', 'dialog')
  gate.setAttribute('aria-modal', 'true')
  gate.setAttribute('aria-label', 'Zelna')
  const mark = document.querySelector('.mark')?.cloneNode(true)
  let done = false
  // Undefined until the first press. A refusal shows the address as text to copy by hand, and a
  // later success takes it away again.
  let copied: 'yes' | 'refused' | undefined

  const copy = async (): Promise<void> => {
    copied = (await copyText(location.href)) ? 'yes' : 'refused'
    paint()
  }
  // `askToInstall` gives up the held prompt before it waits, so the repaint drops the button and
  // shows the written steps, unless the installation was reported meanwhile.
  const install = (): void => void askToInstall().then(paint)
  const paint = (): void => {
    // On Android with a prompt held, the button shows and the list is empty; once the prompt is
    // spent, the two steps appear; once installed, neither does.
    const offered = way.prompts && promptHeld() && !done
    const steps = offered || done ? [] : way.steps
    render(html`
      ${mark}
      <h1>Zelna</h1>
      <p id="gateSub">${t(done ? 'gate.installed' : way.sub)}</p>
      ${onIos() && acctBorn() ? html`<p>${t('gate.iosCopy')}</p>` : nothing}
      ${steps.length ? html`<ol id="gateSteps">${steps.map((step) => html`<li>${t(step)}</li>`)}</ol>` : nothing}
      <div class="choices">
        ${offered ? html`<button type="button" class="btn primary" id="gateInstall" @click=${install}>${t('gate.install')}</button>` : nothing}
        <button type="button" class="btn" id="gateCopyLink" @click=${copy}>${t(copied === 'yes' ? 'gate.copied' : 'gate.copy')}</button>
        ${copied === 'refused' ? html`<p id="gateNote" class="mono">${location.href}</p>` : nothing}
        <button type="button" class="btn quiet" id="gateContinue" @click=${leave}>${t('gate.continue')}</button>
      </div>`, gate)
  }
  const ends = [promptCame.on(paint), installed.on(() => {
    done = true
    paint()
  })]
  const leave = (): void => {
    ends.forEach((end) => end())
    gate.remove()
  }
  // Must stay below `leave`: the template reads that constant, and painting earlier would throw.
  paint()
  document.body.append(gate)
}
