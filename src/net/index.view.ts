export { tofuBanner } from './tofu.view.ts'
