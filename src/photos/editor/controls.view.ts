/** Everything around the photo, drawn from the session: whatever changes, all of it is brought in step at once. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { t } from '../../base/text.ts'
import { conversation } from '../../chats/index.ts'
import { fsNow, holdTab, icon } from '../../kit/index.view.ts'
import { canRedo, canUndo } from '../edits/history.ts'
import { PE_COLOR_KEYS, PE_COLORS, PE_MAX_PHOTOS, PE_TEXT_MAX, type Quality } from '../edits/limits.ts'
import { peEdited, type PePhoto } from '../edits/photo.ts'
import { captionMax, pe, type PeState } from '../edits/session.ts'
import { askToClose, closeSheet, openSheet } from './back.view.ts'
import { PE_ICON } from './icons.ts'
import { layers, repaint } from './paint.view.ts'
import { doubleClick, pointerDown, pointerMove, pointerUp, wheel } from './pointer.view.ts'
import { changed, opened, screen } from './screen.ts'
import { fit } from './stage.view.ts'
import { emptied, remove, select } from './strip.view.ts'
import { chosenText, deleteText, finishTool, redo, resetFrame, rotate, setColor, setMode, setSub, setWidth, typeText, undo } from './tools.view.ts'

/** What only the editor as a whole can do. */
export interface Deeds {
  send(asFile: boolean): void
  /** Photos from the editor's own picker, the clipboard or a drop. */
  add(files: readonly File[]): void
}

const sign = (name: keyof typeof PE_ICON) => html`<svg class="icon" viewBox="0 0 24 24" aria-hidden="true">${PE_ICON[name]}</svg>`

const press = (label: string, look: unknown, act: () => void, state: { on?: boolean; off?: boolean; radio?: boolean; id?: string } = {}) => html`
  <button type="button" class=${`iconbtn${state.on ? ' on' : ''}`} id=${state.id ?? nothing} title=${label} aria-label=${label}
    role=${state.radio ? 'radio' : nothing} aria-checked=${state.radio ? String(!!state.on) : nothing} ?disabled=${state.off}
    @click=${act}>${look}</button>`

export function editor(deeds: Deeds): TemplateResult {
  const s = pe!
  const p = opened()
  const states = [s.busy && 'busy', screen.isStroking && 'stroking', screen.sheet && 'sheet', s.photos.length > 1 && 'many']
  return html`
    <div id="pe" class=${`pe ${states.filter(Boolean).join(' ')}`} data-look="dark" data-mode=${s.mode} role="dialog" aria-modal="true" tabindex="-1"
      aria-label=${t('pe.title')} aria-busy=${s.busy ? 'true' : nothing} @keydown=${holdTab}>
      <div id="peStage" @pointerdown=${pointerDown} @pointermove=${pointerMove} @pointerup=${pointerUp} @pointercancel=${pointerUp}
        @dblclick=${doubleClick} @wheel=${eagerWheel} @contextmenu=${(event: Event) => event.preventDefault()}>
        ${layers.base}${layers.live}
      </div>
      <div id="pePh" role="status">${p ? nothing : html`<span class="spinner"></span>${t('pe.loading')}`}</div>
      <div id="peTop">
        <div class="bar">
          <div class="glass round">${press(t('common.close'), icon('close'), askToClose, { id: 'peClose', off: s.busy })}</div>
          <div id="peHist" class="glass">
            ${press(t('pe.undo'), sign('undo'), undo, { id: 'peUndo', off: s.busy || !p || !canUndo(p) })}
            ${press(t('pe.redo'), sign('redo'), redo, { id: 'peRedo', off: s.busy || !p || !canRedo(p) })}
          </div>
          <div class="glass round">${press(t('pe.more'), icon('more'), () => openSheet('more'), { id: 'peMore', off: s.busy })}</div>
        </div>
        <div id="peNote" role="status">${screen.byKeys && (s.mode === 'draw' || s.mode === 'mask') ? t('pe.keys') : screen.note}</div>
      </div>
      <div id="peBottom">
        ${strip(s)}
        <div id="peTools" class="glass" role="toolbar" aria-label=${t('pe.tools')} ?inert=${!p || s.busy}>${tools(s)}</div>
        ${caption(s, deeds)}
      </div>
      <input id="peFile" type="file" accept="image/*" multiple hidden @change=${(event: Event) => picked(event, deeds)}>
    </div>
    ${moreSheet(s, deeds)}
    ${discardSheet()}`
}

/** It keeps the page from scrolling and zooming, which a passive listener cannot. */
const eagerWheel = { handleEvent: wheel, passive: false }

function picked({ target }: Event, { add }: Deeds): void {
  const input = target as HTMLInputElement
  const files = [...(input.files ?? [])]
  input.value = ''
  add(files)
}
const pick = (): void => document.querySelector<HTMLInputElement>('#peFile')?.click()

// ── Tools ────────────────────────────────────────────────────────────────────────────────────────────────────────

const done = () => press(t('common.done'), icon('check'), finishTool, { id: 'peDone' })
const group = (label: string, ...buttons: unknown[]) => html`<div class="set" role="radiogroup" aria-label=${label}>${buttons}</div>`

function tools(s: PeState): unknown {
  const { tool } = s
  const widths = () => group(t('pe.width'), ...(['thin', 'thick'] as const).map((width) =>
    press(t(`pe.width.${width}`), sign(width), () => setWidth(width), { radio: true, on: tool.width === width })))
  switch (s.mode) {
    case 'preview': return (['crop', 'draw', 'mask', 'text'] as const).map((mode) => html`
      <button type="button" class="tool" data-tool=${mode} @click=${() => setMode(mode)}>${sign(mode)}<span>${t(`pe.tool.${mode}`)}</span></button>`)
    case 'crop': return [
      press(t('pe.crop.rotate'), sign('rotate'), rotate, { id: 'peRotate' }),
      press(t('pe.crop.reset'), sign('reset'), resetFrame, { id: 'peCropReset' }), done(),
    ]
    case 'draw': return [
      group(t('pe.tool.draw'), ...(['brush', 'marker', 'arrow'] as const).map((sub) =>
        press(t(`pe.draw.${sub}`), sign(sub), () => setSub(sub), { radio: true, on: tool.draw === sub }))),
      widths(), dots(tool.color[tool.draw]), done(),
    ]
    case 'mask': return [
      group(t('pe.tool.mask'), ...(['pixel', 'fill'] as const).map((sub) =>
        press(t(`pe.mask.${sub}`), sign(sub), () => setSub(sub), { radio: true, on: tool.mask === sub }))),
      widths(), done(),
    ]
    case 'text': return [
      html`<textarea id="peTextIn" class="field" rows="1" maxlength=${PE_TEXT_MAX} dir="auto" enterkeyhint="done" autocomplete="off"
        placeholder=${t('pe.text.ph')} aria-label=${t('pe.text.ph')} @input=${typeText}></textarea>`,
      press(t('pe.text.delete'), icon('bin'), deleteText, { id: 'peTextDel', off: !chosenText() }), dots(tool.color.text), done(),
    ]
    default: return s.mode satisfies never
  }
}

const dots = (chosen: number) => html`
  <div class="dots" role="radiogroup" aria-label=${t('pe.color')}>${PE_COLORS.map((color, i) => {
    const label = t(`pe.color.${PE_COLOR_KEYS[i]!}`)
    return html`<button type="button" role="radio" aria-checked=${String(i === chosen)} title=${label} aria-label=${label} style=${`--dot: ${color}`}
      @click=${() => setColor(i)}></button>`
  })}</div>`

// ── The batch ────────────────────────────────────────────────────────────────────────────────────────────────────

function strip(s: PeState): unknown {
  const { photos, cur } = s
  return html`<div id="peStrip" role="group" aria-label=${t('pe.stripLabel')} ?hidden=${photos.length < 2}>
    ${photos.length < 2 ? nothing : repeat(photos, (p) => p, (p, i) => tile(p, i, i === cur))}
    ${photos.length < 2 || photos.length >= PE_MAX_PHOTOS ? nothing : html`
      <button type="button" class="tile add" title=${t('pe.sheet.add')} aria-label=${t('pe.sheet.add')} @click=${pick}>${icon('plus')}</button>`}
  </div>`
}

function tile(p: PePhoto, i: number, isShown: boolean): unknown {
  const isEdited = peEdited(p)
  const label = t('pe.photoN', { i: i + 1 }) + (isEdited ? ` — ${t('pe.edited')}` : '')
  const away = t('pe.removePhoto', { i: i + 1 })
  return html`<div class=${`tile ${p.thumbState}`}>
    <button type="button" class="face" aria-current=${isShown ? 'true' : nothing} title=${label} aria-label=${label} @click=${() => select(i)}>
      ${picture(p)}${isEdited ? html`<span class="ed">${t('pe.edited')}</span>` : nothing}
    </button>
    <button type="button" class="away" title=${away} aria-label=${away} @click=${() => remove(i)}>${icon('close')}</button>
  </div>`
}

/** One element a photo, drawn anew when its tile is another one. */
const pictures = new WeakMap<PePhoto, { canvas: HTMLCanvasElement; from: PePhoto['thumb'] }>()

function picture(p: PePhoto): HTMLCanvasElement | typeof nothing {
  if (!p.thumb?.width) return nothing
  let shown = pictures.get(p)
  if (!shown) pictures.set(p, shown = { canvas: document.createElement('canvas'), from: null })
  if (shown.from !== p.thumb) {
    const { width, height } = p.thumb
    Object.assign(shown.canvas, { width, height })
    shown.canvas.getContext('2d')!.drawImage(p.thumb, 0, 0)
    shown.from = p.thumb
  }
  return shown.canvas
}

// ── Caption, quality, send ───────────────────────────────────────────────────────────────────────────────────────

function qualities(s: PeState): unknown {
  return html`<div class="segments" role="radiogroup" aria-label=${t('pe.q.label')}>${(['sd', 'hd'] as const).map((quality) => html`
    <button type="button" role="radio" data-quality=${quality} aria-checked=${String(s.quality === quality)} title=${t(`pe.q.${quality}Aria`)}
      ?disabled=${s.busy} @click=${() => setQuality(quality)}>${quality.toUpperCase()}</button>`)}</div>`
}

/** For all photos of the batch. The blocks of what is unreadable follow it. */
function setQuality(quality: Quality): void {
  if (!pe || pe.busy) return
  pe.quality = quality
  changed.emit()
  repaint('base')
}

function caption(s: PeState, deeds: Deeds): unknown {
  const n = s.photos.length
  const label = s.busy ? t('pe.preparing', { i: s.busyI, n: s.busyN }) : n > 1 ? t('pe.sendN', { n }) : t('common.send')
  // Whoever was led elsewhere meanwhile sees where the photos go.
  const to = conversation(s.ctx.key)?.title
  const words = to ? t('pe.caption.to', { name: to }) : t('pe.caption.ph')
  const count = s.busy ? `${s.busyI} / ${s.busyN}` : n > 1 ? String(n) : ''
  return html`<div id="peCap" class="glass">
    ${qualities(s)}
    <textarea id="peCaption" rows="1" maxlength=${captionMax(s)} dir="auto" enterkeyhint="send" autocomplete="off" placeholder=${words}
      aria-label=${words} @input=${typed} @focus=${refit} @blur=${refit}></textarea>
    <button type="button" id="peSend" class="iconbtn primary" title=${label} aria-label=${label} ?disabled=${s.busy} @click=${() => deeds.send(false)}>
      ${s.busy ? html`<span class="spinner"></span>` : icon('send')}${count ? html`<span class="badge">${count}</span>` : nothing}
    </button>
  </div>`
}

function typed({ target }: Event): void {
  const field = target as HTMLTextAreaElement
  if (pe) pe.caption = field.value
  sizeCaption(field)
}

const LINE = 44

/** One to three lines. */
export function sizeCaption(field: HTMLTextAreaElement): void {
  const before = field.style.height
  const least = LINE * fsNow()
  field.style.height = `${least}px`
  field.style.height = `${Math.min(2 * least, Math.max(least, field.scrollHeight))}px`
  if (before && before !== field.style.height) fit()
}

/** On a phone most controls give way to the keyboard. */
const refit = (): void => void setTimeout(fit, 60)

// ── Sheets ───────────────────────────────────────────────────────────────────────────────────────────────────────

function moreSheet(s: PeState, deeds: Deeds): unknown {
  const isFull = s.photos.length >= PE_MAX_PHOTOS
  const then = (act: () => void) => () => {
    closeSheet()
    act()
  }
  return html`<div class="modal pe-sheet" id="mPeMore" data-look="dark" role="dialog" aria-modal="true" aria-label=${t('pe.more')}>
    <div class="card">
      ${qualities(s)}
      <button type="button" class="btn wide" id="peMoreAdd" data-first ?disabled=${isFull} title=${isFull ? t('pe.limit') : nothing}
        @click=${then(pick)}>${icon('plus')}${t('pe.sheet.add')}</button>
      <button type="button" class="btn wide" id="peMoreRemove" ?hidden=${s.photos.length < 2}
        @click=${then(() => remove(s.cur))}>${icon('bin')}${t('pe.sheet.remove')}</button>
      <div class="labelled">
        <button type="button" class="btn wide" id="peMoreRaw" ?disabled=${s.photos.some(peEdited)}
          @click=${then(() => deeds.send(true))}>${icon('file')}${t('pe.sheet.asFile')}</button>
        <p class="hint" id="peMoreRawHint">${fileHint(s)}</p>
      </div>
      <button type="button" class="btn quiet wide" data-close @click=${closeSheet}>${t('common.cancel')}</button>
    </div>
  </div>`
}

function fileHint({ photos }: PeState): string {
  if (photos.some(peEdited)) return t('pe.sheet.asFileDirty')
  const untouched = photos.filter(({ strippable, orient, anim }) => strippable && orient === 1 && !anim).length
  return untouched < photos.length ? t('pe.sheet.asFileMixed', { n: untouched, m: photos.length }) : t('pe.sheet.asFileNote')
}

const discardSheet = () => html`
  <div class="modal pe-sheet" id="mPeDiscard" data-look="dark" role="alertdialog" aria-modal="true" aria-labelledby="peDiscardTitle">
    <div class="card">
      <h2 id="peDiscardTitle">${t('pe.discard.title')}</h2>
      <p>${t('pe.discard.body')}</p>
      <div class="actions">
        <button type="button" class="btn danger" id="peDiscardYes" @click=${() => emptied.close()}>${t('pe.discard.yes')}</button>
        <button type="button" class="btn primary" data-close @click=${closeSheet}>${t('pe.discard.no')}</button>
      </div>
    </div>
  </div>`

