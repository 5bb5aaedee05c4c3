/** The one thing that people hear of a release by itself: it is ready. It shares its place with warnings, which come first. */
import { html, nothing, render } from 'lit-html'
import { HOUR_MS, isDue, now } from '../base/time.ts'
import { LANG, t } from '../base/text.ts'
import { el, make } from '../kit/index.view.ts'
import { makeRoom, openUpdate } from '../platform/index.view.ts'
import { nupInstall } from './install.ts'
import { nupActive, type Descriptor } from './native.ts'
import { NUP_LS, nupLsSetNum } from './settings.ts'
import { nup, nupCallActive } from './state.ts'

const NUP_SNOOZE_MS = 24 * HOUR_MS
const NUP_SNOOZE_URGENT_MS = 4 * HOUR_MS
const NOTE_MAX = 160

/** An outdated client asks again with each start. */
let putOff = false

function nupNoteLine(descriptor: Descriptor | null): string {
  const notes = (descriptor?.notes ?? {}) as Record<string, unknown>
  // The first text that is not blank wins: own language, then Russian, then English. Notes come
  // from outside, so anything that is not a string is passed over.
  const text = [LANG, 'ru', 'en'].map((code) => notes[code]).find((one) => typeof one === 'string' && one.trim()) as string | undefined
  // Only the first line is shown, cut to 160 characters: "Faster calls\nSmaller files" gives
  // "Faster calls".
  return text?.trim().split('\n')[0]!.slice(0, NOTE_MAX) ?? ''
}

interface Banner {
  variant: 'ready' | 'preparing'
  urgent: boolean
  text: string
  note: string
}

function nupBannerModel(): Banner | undefined {
  const { urgency = 0, outdated, version: v } = nup.descriptor ?? {}
  const urgent = urgency >= 2
  if (!nupActive()) return undefined
  // Stands before the check of snoozing, so a running installation is shown even if the banner had
  // been put off.
  if (nup.installing) return { variant: 'preparing', urgent, text: t('upd.preparing'), note: '' }
  // An outdated client goes by `putOff` alone; a stored snooze does not silence it.
  if (nup.state !== 'ready' || (outdated ? putOff : !isDue(nup.snoozeUntil, NUP_SNOOZE_MS))) return undefined
  const text = t(urgent ? 'upd.avail_sec' : outdated ? 'upd.outdated' : 'upd.ready', { v })
  return { variant: 'ready', urgent, text, note: nupNoteLine(nup.descriptor) }
}

function later({ urgent }: Banner): void {
  if (nup.descriptor?.outdated) putOff = true
  else {
    // An urgent release comes back after 4 hours, any other after 24.
    nup.snoozeUntil = now() + (urgent ? NUP_SNOOZE_URGENT_MS : NUP_SNOOZE_MS)
    nupLsSetNum(NUP_LS.snooze, nup.snoozeUntil)
  }
  // The model is now undefined, so this takes the strip away.
  nupRenderBanner()
}

export function nupRenderBanner(): void {
  let strip = el('relWarn')
  // The place is shared: a strip whose kind does not begin with "nup" belongs to another warning
  // and is neither changed nor removed.
  if (strip && !strip.dataset['kind']?.startsWith('nup')) return
  // During a call there is no model, so a strip that already stands there goes away too.
  const model = nupCallActive() ? undefined : nupBannerModel()
  if (!model) return strip?.remove()
  if (!strip) {
    strip = make('div')
    strip.id = 'relWarn'
    strip.setAttribute('role', 'status')
    // Clicks on the buttons rise up to the strip as well; only a click beside them opens the
    // update page.
    strip.addEventListener('click', ({ target }) => void ((target as Element).closest('button') || openUpdate()))
    document.body.append(strip)
    // What it would cover moves down: it may stand there for days.
    makeRoom(strip)
  }
  // The prefix is what lets the next call recognise the strip as its own; without it the check at
  // the top would leave it standing.
  strip.dataset['kind'] = `nup-${model.variant}`
  strip.toggleAttribute('data-urgent', model.urgent)
  // Only what changed is written: no button goes away under a finger.
  render(html`
    <p><span id="nupBMsg">${model.text}</span>${model.note ? html`<small>${model.note}</small>` : nothing}</p>
    ${model.variant === 'ready' ? html`
      <div class="choices">
        <button type="button" class="btn" id="nupBAct" @click=${() => void nupInstall()}>${t('upd.install')}</button>
        <button type="button" class="btn quiet" id="nupBLater" @click=${() => later(model)}>${t('upd.later')}</button>
      </div>` : nothing}`, strip)
}
