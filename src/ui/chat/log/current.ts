import { findMsgAny } from '../../../messaging/index.ts'
import { state } from '../../../state/state.ts'
import type { Message } from '../../../state/types.ts'

/** A bubble outlives the record it was painted from: another tab that saves replaces all records of this one. */
export const current = (m: Message): Message => (state.selected && findMsgAny(state.selected, m.id)) || m
