/**
 * The phone's own "save as", behind the interface that browsers have for theirs: whoever writes a large file asks for that, and
 * needs to know of no phone.
 */
import { b64enc } from '../base/base64.ts'
import { uiAlert } from '../base/screens.ts'
import { shellOffers } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { lockBusy } from '../lock/index.ts'
import { codeOf, ksCall } from './key-store.ts'
import { lockHold } from './lock.ts'

interface Options {
  suggestedName?: string
}

const dismissed = (): DOMException => new DOMException('', 'AbortError')

/** `written`: after a whole file was closed. */
export function lendSaveDialog(written: () => void): void {
  if (!shellOffers('ZelnaVault.exportOpen')) {
    // Without this, the file would go to a download that never happens.
    Object.assign(globalThis, { showSaveFilePicker: () => uiAlert(t('bk.noSink')).then(() => Promise.reject(dismissed())) })
    return
  }
  Object.assign(globalThis, {
    async showSaveFilePicker({ suggestedName: name = 'file' }: Options = {}): Promise<object> {
      // The dialog covers the page.
      lockHold()
      lockBusy('pick', true)
      const h = await ksCall('exportOpen', { name, mime: 'application/octet-stream' }).then((answer) => answer['h'], (error: unknown) => {
        throw codeOf(error) === 'cancel' ? dismissed() : error
      }).finally(() => lockBusy('pick', false))
      return {
        name,
        createWritable: async () => ({
          write: (bytes: Uint8Array) => ksCall('exportWrite', { h, data: b64enc(bytes) }),
          async close() {
            await ksCall('exportClose', { h })
            setTimeout(written)
          },
          abort: () => ksCall('exportAbort', { h }),
        }),
        // Asked for before a file that was made for nothing is removed: the phone keeps none of those.
        getFile: async () => ({ size: 0 }),
        remove: () => ksCall('exportAbort', { h }),
      }
    },
  })
}
