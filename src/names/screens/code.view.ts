/** A code that somebody pastes from a server, and what it says of itself. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { scanCode } from '../../contacts/index.view.ts'
import { el, icon } from '../../kit/index.view.ts'
import { keyName, readServer } from '../own/servers.ts'
import { line } from './sheet.view.ts'

export const codeField = (id: string, label: string, code: string, typed: (code: string) => void): TemplateResult => html`
  <div class="labelled">
    <textarea class="field mono" id=${id} rows="2" dir="ltr" autocomplete="off" autocapitalize="characters" spellcheck="false" placeholder=${label}
      aria-label=${label} .value=${live(code)} @input=${(event: Event) => typed((event.target as HTMLTextAreaElement).value)}></textarea>
    ${code ? nothing : html`<div class="tools">
      <button class="btn" type="button" @click=${async () => {
        const text = await navigator.clipboard.readText().catch(() => '')
        if (text.trim()) typed(text.trim())
      }}>${icon('paste')}<span>${t('add.paste')}</span></button>
      <button class="btn" type="button" @click=${() => void scanCode({
        isWaiting: () => !!el(id)?.closest('.show'), trouble: toast, take: (scanned) => typed(scanned.trim()),
      })}>${icon('scan')}<span>${t('common.scan_qr')}</span></button></div>`}
  </div>`

const TROUBLES: Readonly<Record<string, string>> = {
  errBad: 'ns.tg.errBad', errRole: 'ns.tg.errRole', errMaxLanes: 'ns.tg.errMaxLanes', badRenewer: 'ns.key.badRenewer',
}
export const codeTrouble = (err: string): string | undefined => TROUBLES[err]

/** `key`: by whose the server would write, where the code is a good one. */
export function saidOf(code: string, role: 'op' | 'renew'): { key?: string; said: TemplateResult } {
  const read = readServer(code, role)
  if ('err' in read) return { said: html`<div role="status">${line('warning', t(codeTrouble(read.err)!), 'warn')}</div>` }
  const kid = keyName(read.key)
  return { key: kid, said: role === 'op' ? html`<div role="status">${line('key', t('ns.tg.trustHint', { kid }))}</div>` : html`` }
}
