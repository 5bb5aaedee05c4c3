import { shell } from '../base/shell.ts'

/** In the Android or the desktop shell, which bring the page along and ring by themselves. */
export const inShell = (): boolean => !!shell()
