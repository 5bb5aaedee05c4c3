/** The page's own module: the last script of the page, and the only one it names. */
import { useLanguage } from '../base/text.ts'
import { applyI18n, resolveLang } from '../kit/index.view.ts'

useLanguage(resolveLang())
applyI18n()
document.getElementById('bootSplash')?.remove()
