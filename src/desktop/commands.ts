/** Commands of the desktop shell and its news. Whatever it fails at, or never answers, holds nothing up. */
import { shell } from '../base/shell.ts'

export const command = (name: string, values?: object): Promise<unknown> => shell()!.call(name, values)
/** Where nobody waits for the outcome. */
export const tell = (name: string, values?: object): void => void command(name, values).catch(() => {})

export function onNews<T>(name: string, listen: (detail: T) => unknown): void {
  addEventListener(name, (event) => void listen((event as CustomEvent<T>).detail))
}

export const onLinux = (): boolean => shell()?.system === 'linux'
