import { t } from '../base/text.ts'
import type { PeerKey } from '../state/types.ts'

/** Channels stand below: how one is followed by its address. Null, or why not. */
let follow = (_address: string): string | null => t('addr.notContact')
export function plugFollow(real: typeof follow): void {
  follow = real
}
export const followChannel = (address: string): string | null => follow(address)

/** Names stand below, and their screens come late. Until then, and without a network of names, nothing of them shows. */
export interface NameScreens {
  /** What the field for an address takes as well. */
  hint(): string | undefined
  /** Where a written name leads: the words on the button, and its press. */
  way(text: string): { label: string; go(): void } | undefined
  /** For a bare word that could be somebody's username: what to say of it, and how it is written. */
  written(word: string): { text: string; value: string } | undefined
  /** The name by which somebody came, and what became of it. */
  linesOf(person: PeerKey): readonly string[]
}
export let nameScreens: NameScreens = { hint: () => undefined, way: () => undefined, written: () => undefined, linesOf: () => [] }
export function plugNameScreens(real: NameScreens): void {
  nameScreens = real
}
