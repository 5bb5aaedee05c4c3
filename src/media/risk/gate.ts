/**
 * Asks before a received file is saved that could harm whoever opens it. Its name, its extension and its bytes are whatever
 * the sender chose, so each is weighed against the others.
 */
import { unhex } from '../../base/bytes.ts'
import { t } from '../../base/text.ts'
import { account_key_to_address } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import type { Message } from '../../state/types.ts'
import { nameOf, short } from '../../store/index.ts'
import { _sigAt } from '../bytes.ts'
import { imgKind, type ImageKind } from '../image/kind.ts'
import { ports } from '../ports.ts'
import { vidCleanName } from '../video/names.ts'
import { FR_BENIGN_EXT, FR_CAUTION_EXT, FR_DANGER_EXT, FR_ZIP_PKG_EXT, frExtLabel, frLabel, type TypeLabel } from './types.ts'

export interface FileRisk {
  level: 'danger' | 'caution' | 'none'
  /** For the dialog; empty for a harmless file. */
  realType: string
  reasons: ('name-spoof' | 'double-extension' | 'magic-mismatch')[]
}

const SIGNATURES: readonly (readonly [bytes: string, label: TypeLabel, level: 'danger' | 'caution' | 'zip'])[] = [
  ['MZ', { key: 'frt.prog', x: 'PE/.exe', l: 'Windows' }, 'danger'],
  ['\x7fELF', { key: 'frt.prog', x: 'ELF', l: 'Linux' }, 'danger'],
  ...['\xfe\xed\xfa\xce', '\xfe\xed\xfa\xcf', '\xce\xfa\xed\xfe', '\xcf\xfa\xed\xfe', '\xca\xfe\xba\xbe']
    .map((bytes) => [bytes, { key: 'frt.prog', x: 'Mach-O', l: 'macOS/Java' }, 'danger'] as const),
  ['#!', { key: 'frt.scriptX', x: '#!' }, 'danger'],
  ['%PDF', { key: 'frt.doc', l: 'PDF' }, 'caution'],
  ['\xd0\xcf\x11\xe0', { key: 'frt.ole' }, 'caution'],
  ['Rar!', { key: 'frt.archiveN', l: 'RAR' }, 'caution'],
  ['7z\xbc\xaf\x27\x1c', { key: 'frt.archiveN', l: '7z' }, 'caution'],
  ['MSCF', { key: 'frt.archive', x: '.cab', l: 'CAB' }, 'caution'],
  ['PK\x03\x04', { key: 'frt.archiveN', l: 'ZIP' }, 'zip'],
]

/**
 * The name that is judged, and the only one to save under: browsers drop dots and blanks at the end, and "evil.bat." would
 * become a program after it was found to have no extension.
 */
export const fileSaveName = (name: unknown): string => vidCleanName(name).replace(/[.\s]+$/, '')

/** A picture's name with the extension of what its bytes are; nothing for what is no picture, whose saving is asked about. */
export function imgSaveName(name: unknown, head: Uint8Array): string | undefined {
  const ext = PICTURE_EXT[imgKind(head)]
  if (!ext) return undefined
  const base = fileSaveName(name).replace(/\.[a-z0-9]{1,5}$/i, '').replace(/^\.+/, '').slice(0, 120).trim()
  return `${base || 'photo'}.${ext}`
}
const PICTURE_EXT: { [kind in ImageKind]?: string } = {
  jpeg: 'jpg', png: 'png', webp: 'webp', gif: 'gif', bmp: 'bmp', ico: 'ico', heif: 'heic', tiff: 'tif',
}

export function fileRisk(name: unknown, headBytes: Uint8Array | null): FileRisk {
  const reasons: FileRisk['reasons'] = []
  // Signs that turn the reading direction show "exe.pdf" for "fdp.exe".
  if (/[\u202a-\u202e\u2066-\u2069]/.test(String(name ?? ''))) reasons.push('name-spoof')
  const parts = fileSaveName(name).toLowerCase().split('.')
  const ext = parts.length > 1 ? parts.at(-1)! : ''
  const shown = parts.length > 2 ? parts.at(-2)! : ''
  const [, signature, bytes] = SIGNATURES.find(([start]) => headBytes && _sigAt(headBytes, 0, start)) ?? []
  const isDanger = FR_DANGER_EXT.has(ext)
  const extLabel = frExtLabel(ext) || `.${ext}`
  const signatureLabel = signature ? frLabel(signature) : ''
  if (isDanger && FR_BENIGN_EXT.has(shown)) reasons.push('double-extension')
  if (bytes === 'danger' && !isDanger) return { level: 'danger', realType: signatureLabel, reasons: [...reasons, 'magic-mismatch'] }
  if (isDanger || (bytes === 'zip' && FR_ZIP_PKG_EXT.has(ext))) return { level: 'danger', realType: extLabel, reasons }
  if (FR_CAUTION_EXT.has(ext)) return { level: 'caution', realType: extLabel, reasons }
  return bytes === 'caution' ? { level: 'caution', realType: signatureLabel, reasons } : { level: 'none', realType: '', reasons }
}

/** True when the file may be saved: it is harmless, or the person wants it all the same. */
export async function confirmFileRisk(name: unknown, headBytes: Uint8Array | null, senderLabel?: string): Promise<boolean> {
  const { level, realType, reasons } = fileRisk(name, headBytes)
  if (level === 'none' || !ports.askRisk) return true
  return ports.askRisk({
    name: fileSaveName(name) || t('prev.file'),
    type: t('filerisk.realtype', { type: realType }),
    from: senderLabel?.trim() ? t('filerisk.from', { name: senderLabel }) : t('files.recv'),
    risk: t(level === 'danger' ? 'filerisk.danger' : 'filerisk.caution'),
    isDisguised: reasons.length > 0,
  })
}

/** Who sent it, as the chat names them. */
export function fileRiskSender(m: Message): string {
  if (!m.from) return m.name || (state.selected ? nameOf(state.contacts[state.selected]) : '')
  if (m.name) return m.name
  try {
    return short(account_key_to_address(unhex(m.from)))
  } catch {
    return ''
  }
}
