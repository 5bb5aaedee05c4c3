export { tofuBanner } from './tofu.view.ts'
export { netSectionHTML, relayScheme } from './links.view.ts'
