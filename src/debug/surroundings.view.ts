import { t } from '../base/text.ts'
import { _fsDiag, el, fsK, fsOs, fsUser } from '../kit/index.view.ts'
import { _safeFit, safeInsets } from '../ui/index.view.ts'
import { row, yes, type Section } from './row.ts'

const edges = (element: HTMLElement): string => {
  const { top, bottom, height } = element.getBoundingClientRect()
  return `${Math.round(top)}…${Math.round(bottom)} (${Math.round(height)})`
}
const variable = (name: string): string => getComputedStyle(document.documentElement).getPropertyValue(name).trim()

export function surroundings(): Section {
  const modes = ['standalone', 'fullscreen', 'minimal-ui', 'browser']
  const view = window.visualViewport
  return {
    title: t('dbg.env_sect'),
    rows: [
      row('UA', () => navigator.userAgent),
      row(t('dbg.window'), () => `${innerWidth}×${innerHeight} @${devicePixelRatio || 1}`),
      row('dvh/svh', () => ['1dvh', '1svh'].map((height) => yes(CSS.supports('height', height))).join(' / ')),
      row('screen / vv / docH', () => [
        `${screen.width}×${screen.height}`,
        view ? `${Math.round(view.width)}×${Math.round(view.height)} +${Math.round(view.offsetTop)}` : '—',
        document.documentElement.scrollHeight,
      ].join(' / ')),
      row('safe area', () => `${_safeFit} · ${Object.values(safeInsets()).join(' / ')}`),
      row('standalone / display-mode', () => [
        yes((navigator as { standalone?: boolean }).standalone === true), modes.find((mode) => matchMedia(`(display-mode: ${mode})`).matches) ?? '?',
      ].join(' / ')),
      row('#app', () => edges(el('app')!)),
      row('--vvh', () => variable('--vvh') || '(unset)'),
      row('text scale (fs · os · user · diag)', () => [fsK(), JSON.stringify(fsOs), fsUser() ?? 'sys', JSON.stringify(_fsDiag)].join(' · ')),
      row('nav / --sab', () => {
        const bar = el('bottomNav')
        return bar?.offsetHeight && `${edges(bar)} (edge ${Math.round(innerHeight - bar.getBoundingClientRect().bottom)}px) / ${variable('--sab') || '(env)'}`
      }),
      row('app inline', () => {
        const { height, top, bottom } = el('app')!.style
        const { tagName = '-', id = '' } = document.activeElement ?? {}
        return `h:${height || '-'} t:${top || '-'} b:${bottom || '-'} · ae:${tagName}#${id}`
      }),
    ],
  }
}
