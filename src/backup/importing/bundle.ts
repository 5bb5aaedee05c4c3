/** Accounts as text: what a move by code carries, and the files of older versions. */
import { b64dec } from '../../base/base64.ts'
import { dec, wipeBytes } from '../../base/bytes.ts'
import { uiAlert } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { open_local } from '../../core/index.ts'
import { restoreArch, restoreFileBlobs } from '../../store/index.ts'
import { parseRecord } from '../../vault/index.ts'
import { bkAdopt, type Adopted, type AdoptOptions } from './adopt.ts'
import { enterImported } from './enter.ts'
import { importEnds } from './mark.ts'
import { importOpts } from './options.ts'
import { askForAccount, bkInnerStatus } from './record.ts'

interface Bundle {
  zelna?: unknown
  status?: unknown
  /** Files and older messages, sealed; in the oldest form they lie open beside it. */
  blobs?: unknown
  files?: unknown
  arch?: unknown
}

/** Reloads the page into the account. */
export async function importAccount(text: string, opts?: AdoptOptions): Promise<void> {
  const chosen = await importOpts(opts)
  if (chosen) await enterImported(await loadAccountBundle(text, chosen))
}

export async function loadAccountBundle(text: string, opts: AdoptOptions): Promise<Adopted> {
  const refuse = (err: string | null): Adopted => ({ ok: false, err })
  let bundle: Bundle | null
  try {
    bundle = JSON.parse(text) as Bundle | null
  } catch {
    return refuse(t('imp.errCorruptFile'))
  }
  if (!bundle?.zelna) return refuse(t('imp.errNotZelna'))
  const record = typeof bundle.zelna === 'string' ? parseRecord(bundle.zelna) : null
  // Whoever made it without a password could have put anything into it.
  if (!record?.salt) return refuse(t('imp.errUnencrypted'))
  const opened = await askForAccount(record)
  if (!opened) return refuse(null)
  try {
    const status = bkInnerStatus(opened.inner) ?? bundle.status
    const adopted = await bkAdopt(opened.inner, opened.pw, status, opts, () => putBack(bundle, opened.key))
    if (!adopted.ok) return adopted
    const { failed, err } = adopted.out!
    if (failed || err) await uiAlert(t('bk.impPutFail', { n: failed, err: err || 'store' }))
    importEnds(!opts.keepSessions)
    return { ok: true }
  } finally {
    wipeBytes(opened.key)
  }
}

/** Whatever is wrong with them, the account itself is here. */
async function putBack({ blobs, files, arch }: Bundle, key: Uint8Array): Promise<{ failed: number; err: string }> {
  let lists = { files, arch }
  let err = ''
  if (typeof blobs === 'string') {
    try {
      lists = JSON.parse(dec(open_local(key, b64dec(blobs)))) as typeof lists
    } catch {
      lists = { files: [], arch: [] }
      err = 'blobs'
    }
  }
  const results = [await restoreFileBlobs(lists.files), await restoreArch(lists.arch)]
  return { failed: results.reduce((sum, { failed }) => sum + failed, 0), err }
}

