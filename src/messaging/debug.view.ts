import * as sessions from './debug/sessions.view.ts'
import * as texts from './debug/texts.view.ts'

export const open = { ...sessions.open, ...texts.open }
export const driven = { ...sessions.driven, ...texts.driven }
