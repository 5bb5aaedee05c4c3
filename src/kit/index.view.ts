/** What every screen is made of. */
export { applyI18n, plugRelabels, resolveLang, setLang } from './language.view.ts'
