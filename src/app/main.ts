/** The page's own module: the last script of the page, and the only one it names. */
import { plugScreens } from '../base/screens.ts'
import { useLanguage } from '../base/text.ts'
import { plugPageFiles } from '../base/verified.ts'
import { applyI18n, pageFiles, resolveLang, screens, startLooks } from '../kit/index.view.ts'

plugPageFiles(pageFiles)
plugScreens(screens)
useLanguage(resolveLang())
startLooks()
applyI18n()

const page = globalThis as { __hideBootSplash?(): void; __zelnaBootOk?(): void }
page.__hideBootSplash?.()
page.__zelnaBootOk?.()
