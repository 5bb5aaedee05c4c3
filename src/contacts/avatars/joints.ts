/*
 * Ties pictures to messaging: presence gets the tag to announce and passes on the tags of others,
 * while each incoming picture frame is read and then answered, collected or, if it can't be read,
 * dropped.
 */
import { plugNeighbours } from '../../messaging/index.ts'
import type { PeerKey } from '../../state/types.ts'
import { avOnReq } from './answer.ts'
import { avOnSet, avOnTag, drop } from './ask.ts'
import { readFrame } from './frames.ts'
import { startCheck } from './here.ts'
import { avTagFor } from './rules.ts'

/** Pictures are announced by presence. */
export function joinAvatars(): void {
  plugNeighbours({
    avatarTag(key) {
      startCheck()
      return avTagFor(key)
    },
    onAvatarTag: avOnTag,
  })
}

export function avOnFrame(key: PeerKey, data: Uint8Array): void {
  const frame = readFrame(data)
  if (!frame) drop()
  else if (frame.kind === 'request') avOnReq(key, frame.tag)
  else avOnSet(key, frame)
}
