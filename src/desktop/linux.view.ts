/** A Linux desktop saves downloads without a word of its own, may draw no transparent windows, and may have no tray. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { make, showText, toldIn } from '../kit/index.view.ts'
import { leadFromAbout } from '../platform/index.view.ts'
import { command, onNews, tell } from './commands.ts'
import { vaultQuit } from './quit.ts'

const TOAST_MS = 7000
const FADE_MS = 300

interface Download {
  ok: boolean
  /** How the folder is called, never its path. */
  dir: string
  name: string
}
interface Session {
  composited?: boolean
  tray_host?: boolean
}

export async function initLinDesk(): Promise<void> {
  onNews<Download>('zelna-download', ({ ok, dir, name }) => {
    if (!ok) return toast(t('lin.saveFail'))
    toastAction(t('lin.saved', { dir, name }), t('lin.openDir'), () => tell('zelna_open_downloads'))
  })
  const quit = leadFromAbout('btnAboutQuit', 'about.quit', vaultQuit)
  const session = (await command('zelna_lin_session').catch(() => undefined)) as Session | undefined
  document.documentElement.classList.toggle('no-transparency', session?.composited === false)
  if (session?.tray_host !== false) return
  const hint = make('p', 'dim')
  showText(hint, 'about.noTray')
  quit.before(hint)
}

/** A notice with one button; a newer one takes its place. */
function toastAction(text: string, label: string, act: () => unknown): void {
  for (const older of document.querySelectorAll('.toast.act')) older.remove()
  const card = make('div', 'toast long act')
  const button = make('button', 'btn', label)
  button.type = 'button'
  button.addEventListener('click', () => {
    card.remove()
    act()
  })
  card.append(make('span', '', text), button)
  toldIn().append(card)
  requestAnimationFrame(() => card.classList.add('show'))
  setTimeout(() => {
    card.classList.remove('show')
    setTimeout(() => card.remove(), FADE_MS)
  }, TOAST_MS)
}
