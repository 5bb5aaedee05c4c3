/** The size of text and the words of the page, as a script asks for them. */
import { t } from '../base/text.ts'
import { _fsDiag, fsOs, resolveOsText, type TextReadings } from './os-text.view.ts'
import { fsNow, fsPoll, fsResolveApply, fsSetUser, fsUser } from './text-scale.view.ts'

const applied = (step: () => unknown): number => {
  step()
  return fsNow()
}

export const open = {
  fsState() {
    const { style, classList } = document.documentElement
    return {
      fs: fsNow(), css: style.getPropertyValue('--fs'), cls: ['fs-l', 'fs-xl'].filter((name) => classList.contains(name)), os: { ...fsOs },
      user: fsUser() ?? null, diag: _fsDiag.map(({ code, v }) => (v ? `${code}:${v}` : code)),
    }
  },
  fsResolveWith: (reading: TextReadings) => resolveOsText(() => reading),
  tr: t,
}

export const driven = {
  fsApplyWith: (reading: TextReadings) => applied(() => fsResolveApply('debug', () => reading)),
  fsSetUser: (value: unknown) => applied(() => fsSetUser(value)),
  fsPoll: () => applied(fsPoll),
}
