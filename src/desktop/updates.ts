/** The updater of the Windows shell. Chunks go to it as they are, named by headers. */
import { gConcat } from '../base/bytes.ts'
import { shell } from '../base/shell.ts'
import { MINUTE_MS, withTimeout } from '../base/time.ts'
import { plugUpdater, type NupNative } from '../updater/index.ts'

const ANSWER_MS = 20_000
/** The person is asked there, and may be away. */
const INSTALL_MS = 20 * MINUTE_MS

/** Never fails: a refusal, silence and an odd answer are words in `error`. */
async function nupWin<T extends object>(name: string, argument?: object, headers?: Record<string, string>, ms = ANSWER_MS): Promise<T & { error?: string }> {
  try {
    const answer = await withTimeout(shell()!.call(`zelna_update_${name}`, argument, headers), ms)
    return (typeof answer === 'object' && answer !== null ? answer : answer === undefined || answer === null ? {} : { value: answer }) as T
  } catch (error) {
    const { message } = error as Error
    return { error: message.startsWith('timeout') ? 'timeout' : message || 'error' } as T & { error: string }
  }
}

const windowsUpdater: NupNative = {
  platform: 'windows',
  status: () => nupWin('status'),
  offer: (json, signature) => nupWin('offer', gConcat(json, signature), { 'x-zelna-json-len': String(json.length) }),
  table: (bytes, file) => nupWin('table', bytes, { 'x-zelna-file': file }),
  chunk: (bytes, idx, file) => nupWin('chunk', bytes, { 'x-zelna-idx': String(idx), 'x-zelna-file': file }),
  finish: () => nupWin('finish'),
  install: (language) => nupWin('install', { lang: language === 'en' ? 'en' : 'ru' }, undefined, INSTALL_MS),
  clear: () => nupWin('clear'),
}

export function useUpdater(): void {
  if (shell()?.system === 'windows') plugUpdater(windowsUpdater)
}
