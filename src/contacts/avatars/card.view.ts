/** In the card of a contact: whether they see the own picture, and whether theirs shows. */
import { el } from '../../kit/index.view.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import { avSetHide, avSetShare } from './own.ts'
import { isAcquainted, isShown } from './rules.ts'

const box = (id: string): HTMLInputElement => el<HTMLInputElement>(id)!

export function avSyncContactCard(key: PeerKey): void {
  const c = state.contacts[key]
  el('ctAvBox')!.hidden = !c || !!c.saved || !!c.bot
  if (!c) return
  const mayShare = isAcquainted(c)
  box('ctAvShare').checked = isShown(c)
  box('ctAvShare').disabled = !mayShare
  box('ctAvHide').checked = !!c.avHide
  el('ctAvNote')!.hidden = mayShare
}

/** `shown`: whose card it is now. */
export function wireContactPhotos(shown: () => PeerKey | null): void {
  for (const [id, set] of [['ctAvShare', avSetShare], ['ctAvHide', avSetHide]] as const) {
    box(id).addEventListener('change', () => {
      const key = shown()
      if (!key) return
      set(key, box(id).checked)
      avSyncContactCard(key)
    })
  }
}
