/** The list of relays, from one screen to another device's camera. */
import { dec, enc, gConcat } from '../../base/bytes.ts'
import { uiAlert } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { el } from '../../kit/index.view.ts'
import { currentServersText, mergeImportedServers, parseServers } from '../../net/index.ts'
import { beginOpticalExport, startOpticalImport, stopOpticalExport } from '../../optical/index.view.ts'

/** The first byte of a payload that carries one. */
const SRV_MAGIC = 0x53

async function exportServersOptical(): Promise<void> {
  const servers = parseServers(currentServersText(), true)
  if (!servers.length) return uiAlert(t('ox.noServers'))
  // The plain form: a line's own token opens this device's engine and is nobody else's.
  const payload = gConcat(Uint8Array.of(SRV_MAGIC), enc(servers.map(({ spec }) => spec).join('\n')))
  el('srvExInfo')!.textContent = t('sx.info', { n: servers.length })
  return beginOpticalExport(payload, 'mSrvExport')
}

const finishServersImport = (payload: Uint8Array): Promise<void> =>
  payload[0] === SRV_MAGIC ? mergeImportedServers(dec(payload.subarray(1))) : uiAlert(t('ox.notServerList'))

export function wireServerCodes(): void {
  el('srvExport')!.addEventListener('click', () => void exportServersOptical())
  el('srvImport')!.addEventListener('click', () => void startOpticalImport(finishServersImport, 'ox.importSrvTitle'))
  el('srvExDone')!.addEventListener('click', stopOpticalExport)
}
