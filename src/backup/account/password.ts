/** An account keeps one password on every device it comes to: the one that opens it also seals what leaves. */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { isMainPassword, setDevicePassword } from '../../lock/index.ts'
import { amSecondary, hasVault } from '../../vault/index.ts'
import { screens, type PasswordQuestion } from '../ports.ts'

/** The account's own password, proven; one without any gets it now, here as well. Null: nothing may leave. */
export async function transferPassword(question: PasswordQuestion = {}): Promise<string | null> {
  if (!hasVault()) return firstPassword(question)
  const pw = await screens.backupPassFlow(false, { ...question, title: t('back.accPwTitle'), desc: t('back.accPwDesc') })
  if (pw === null) return null
  const right = await isMainPassword(pw)
  if (right === true) return pw
  toast(t(right === 'ks-error' ? 'ks.busyShort' : 'back.wrongAccPw'))
  return null
}

async function firstPassword(question: PasswordQuestion): Promise<string | null> {
  if (amSecondary()) {
    toast(t('tab.readonly'))
    return null
  }
  const pw = await screens.backupPassFlow(true, { ...question, title: t('back.setAccPwTitle'), desc: t('back.setAccPwDesc') })
  return pw !== null && (await setDevicePassword(pw)) ? pw : null
}
