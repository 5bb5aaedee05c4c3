/** Choosing, changing and deleting the own picture, and the list of those who see it. */
import { html, render, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { lateRoom } from '../../base/late.ts'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { closeModal, el, openModal, showText } from '../../kit/index.view.ts'
import { canvasTampered } from '../../media/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { colorOf, initials, myColor, nameOf } from '../../store/index.ts'
import { amSecondary, mayChange } from '../../vault/index.ts'
import { paintMyAvatar, pictureOver } from './face.view.ts'
import { personPicture } from './faces.ts'
import {
  avAudSummary, avCandidates, avRawPassthrough, avReviewDone, avSetMyBytes, avSetPolicy, avSetShare, removeMyAvatar,
} from './own.ts'
import { isShown } from './rules.ts'
import { pictureChanged } from './stored.ts'

const cropping = lateRoom(() => import('./crop.view.ts'))

const isOpen = (id: string): boolean => !!el(id)?.classList.contains('show')

/** From the chosen file to the own picture. */
async function setMyAvatar(file: File | undefined): Promise<void> {
  if (!file || !mayChange('represent')) return
  const isSpoilt = canvasTampered()
  const bytes = isSpoilt ? await avRawPassthrough(file) : (await cropping.enter(({ avatarCropDialog }) => avatarCropDialog(file)))?.bytes
  if (!bytes) {
    if (isSpoilt) toast(t('img.rfp'))
    return
  }
  if ((await avSetMyBytes(bytes)) === 'first') openAvAudience()
}

// ── Who sees it ──────────────────────────────────────────────────────────────────────────────────────────────────

function openAvAudience(): void {
  avRenderAudience()
  openModal('mAvWho')
}

function avRenderAudience(): void {
  const isForNobody = state.avPolicy === 'nobody'
  const people = avCandidates()
  el<HTMLSelectElement>('avPolicySel')!.value = state.avPolicy
  render(repeat(people, ([key]) => key, avAudRow), el('avAudList')!)
  el('avAudience')!.hidden = isForNobody
  el('avAudList')!.hidden = el('avAudHint')!.hidden = !people.length
  el('avAudCount')!.textContent = people.length ? avAudSummary() : t('av.audienceNone')
}

function avAudRow([key, c]: [PeerKey, Contact]): TemplateResult {
  const change = ({ target }: Event): void => {
    const box = target as HTMLInputElement
    avSetShare(key, box.checked)
    // Another tab may be the one that writes.
    box.checked = isShown(c)
  }
  return html`
    <label class="row">
      <span class="avatar small" style="--face:${colorOf(c)}" aria-hidden="true"><span>${initials(nameOf(c))}</span>${pictureOver(personPicture(key))}</span>
      <span class="words"><bdi>${nameOf(c)}</bdi></span>
      <input class="check" type="checkbox" .checked=${isShown(c)} @change=${change}>
    </label>`
}

// ── The own face ─────────────────────────────────────────────────────────────────────────────────────────────────

/** Wherever the person sees themselves. */
function paintMyAvatars(): void {
  paintMyAvatar(el('btnProfile'))
  avSyncProfile()
}

export function avSyncProfile(): void {
  const isHere = !!state.myAvatar && state._avHere !== false
  el('myAvBtn')!.style.setProperty('--face', myColor())
  paintMyAvatar(el('myAvBtn'))
  showText(el('myAvChooseText')!, isHere ? 'av.change' : 'av.choose')
  el('myAvRemove')!.hidden = !state.myAvatar
  const note = state.myAvatar && !isHere ? 'av.notHere' : isHere && state.selfStatus === 'invisible' ? 'av.invisibleNote' : ''
  el('myAvNote')!.hidden = !note
  el('myAvNote')!.textContent = note && t(note)
  for (const id of ['pfAvWhoSum', 'avWhoSum']) el(id)!.textContent = state.myAvatar ? avAudSummary() : ''
}

/** After a reload the question who may see a first picture is still open. */
export function resumeReview(): void {
  if (state.myAvatar?.review && !amSecondary()) openAvAudience()
}

export function avInitUi(): void {
  const input = el<HTMLInputElement>('myAvatarInput')!
  input.addEventListener('change', () => {
    const [file] = input.files ?? []
    void setMyAvatar(file)
    input.value = ''
  })
  el('myAvBtn')!.addEventListener('click', () => {
    if (!mayChange('represent')) return
    avSyncProfile()
    openModal('mAvAct')
  })
  el('myAvChoose')!.addEventListener('click', () => {
    closeModal('mAvAct')
    if (mayChange('represent')) input.click()
  })
  el('myAvRemove')!.addEventListener('click', () => {
    closeModal('mAvAct')
    void removeMyAvatar()
  })
  el('pfAvWho')!.addEventListener('click', () => {
    closeModal('mAvAct')
    openAvAudience()
  })
  el('avWhoRow')!.addEventListener('click', openAvAudience)
  el('avPolicySel')!.addEventListener('change', ({ target }) => avSetPolicy((target as HTMLSelectElement).value))
  // By whatever way the list is left, it was seen.
  let wasOpen = false
  new MutationObserver(() => {
    if (wasOpen && !isOpen('mAvWho')) {
      avReviewDone()
      avSyncProfile()
    }
    wasOpen = isOpen('mAvWho')
  }).observe(el('mAvWho')!, { attributeFilter: ['class'] })
  pictureChanged.on((whose) => {
    if (whose === null) paintMyAvatars()
    if (isOpen('mAvWho')) avRenderAudience()
  })
  paintMyAvatars()
}
