/** Drawings that only the editor has; the page need not carry them from its start. On the grid of all others. */
import { svg, type TemplateResult } from 'lit-html'

export const PE_ICON = {
  undo: svg`<path d="M8.5 5L4.5 9l4 4M5 9h8.5a5.25 5.25 0 0 1 0 10.5H9"/>`,
  redo: svg`<path d="M15.5 5l4 4-4 4M19 9h-8.5a5.25 5.25 0 0 0 0 10.5H15"/>`,
  crop: svg`<path d="M7 3v14h14M3 7h14v14"/>`,
  draw: svg`<path d="M4.5 19.5l.9-4.1L16 4.75a1.9 1.9 0 0 1 2.7 0l.55.55a1.9 1.9 0 0 1 0 2.7L8.6 18.6z"/>`,
  mask: svg`<path d="M9.5 6.35C10.3 6.1 11.1 6 12 6c3.85 0 7.1 2.1 9.25 6-.75 1.35-1.65 2.5-2.65 3.4M15.5 17.25c-1.1.5-2.25.75-3.5.75-3.85 0-7.1-2.1-9.25-6 1-1.75 2.15-3.15 3.5-4.15M4 4l16 16"/>`,
  text: svg`<path d="M5.5 8V5.25h13V8M12 5.25v13.5M9 18.75h6"/>`,
  rotate: svg`<path d="M19 12a7 7 0 1 1-2.2-5.1L19.5 9.5M19.5 4.75V9.5h-4.75"/>`,
  reset: svg`<path d="M4 8.5V4h4.5M15.5 4H20v4.5M20 15.5V20h-4.5M8.5 20H4v-4.5"/><path stroke-dasharray="2 2.2" d="M8.5 8.5h7v7h-7z"/>`,
  brush: svg`<path d="M19.5 4.5c-4.5 2-7.5 5-9.25 8.25l1.9 1.9C15.5 13 18 9.5 19.5 4.5zM10.25 12.75c-3-.5-4 1.5-4 3.25 0 1.25-.6 2.25-1.75 2.75 3.5 1.25 7.75.25 7.65-4.1"/>`,
  marker: svg`<path d="M9 13.5l6.75-9 3.75 2.75-6.75 9H9zM9 13.5l-2 2.75h3M4 20h16"/>`,
  arrow: svg`<path d="M5 19L18.5 5.5M10 5.25h8.75V14"/>`,
  pixel: svg`<path fill="currentColor" stroke="none" d="M4 4h5.3v5.3H4zM14.7 4H20v5.3h-5.3zM9.35 9.35h5.3v5.3h-5.3zM4 14.7h5.3V20H4zM14.7 14.7H20V20h-5.3z"/>`,
  fill: svg`<rect fill="currentColor" x="4" y="6.5" width="16" height="11" rx="2"/>`,
  thin: svg`<path stroke-width="1.5" d="M4.5 12h15"/>`,
  thick: svg`<path stroke-width="5" d="M6 12h12"/>`,
} as const satisfies Record<string, TemplateResult<2>>
