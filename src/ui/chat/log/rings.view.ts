import { el } from '../../../kit/index.view.ts'
import { ringOffset } from './states.ts'

/** Every second the rings of disappearing messages empty a little; nothing else is repainted. */
export function tickTimers(): void {
  for (const ring of el('log')?.querySelectorAll<SVGElement>('.mring') ?? []) {
    const { exp, tot } = ring.dataset
    ring.querySelector('.mrfg')?.setAttribute('stroke-dashoffset', ringOffset(Number(exp), Number(tot)))
  }
}
