/** An account keeps one password on every device it comes to: the one that opens it also seals what leaves. */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { isMainPassword, setDevicePassword } from '../../lock/index.ts'
import { amSecondary, hasVault, NOT_TRIED } from '../../vault/index.ts'
import { screens } from '../ports.ts'

/** The account's own password, proven; one without any gets it now, here as well. Null: nothing may leave. */
export async function transferPassword(): Promise<string | null> {
  if (hasVault()) return screens.backupPassFlow(false, { title: t('back.accPwTitle'), desc: t('back.accPwDesc'), check: ownPassword })
  if (!amSecondary()) return screens.backupPassFlow(true, { title: t('back.setAccPwTitle'), desc: t('back.setAccPwDesc'), check: newPassword })
  toast(t('tab.readonly'))
  return null
}

async function ownPassword(pw: string): Promise<string | null> {
  const right = await isMainPassword(pw)
  return right === true ? null : t(right ? NOT_TRIED[right] : 'back.wrongAccPw')
}

/** Whoever sets it has said why it failed. */
const newPassword = async (pw: string): Promise<string | null> => ((await setDevicePassword(pw)) ? null : '')
