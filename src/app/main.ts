/** The page's own module: the last script of the page, and the only one it names. */
import './older.view.ts'
import { debugging } from '../base/driven.ts'
import { rareRoom } from '../base/late.ts'
import { plugScreens } from '../base/screens.ts'
import { plugPageFiles } from '../base/verified.ts'
import { pageFiles, screens } from '../kit/index.view.ts'
import { watchMemory } from '../state/footprint.ts'
import { boot } from './boot.ts'
import { showBootError } from './failure.view.ts'

plugPageFiles(pageFiles)
plugScreens(screens)

// The last net: says what escaped and lets the client run on. Only the error's own words, never what it was about.
addEventListener('unhandledrejection', ({ reason }) => console.error('Zelna: unhandled rejection', reason?.message || reason))
addEventListener('error', ({ message }) => {
  // No fault: the browser only says that it tells the remaining sizes in the next frame.
  if (!message.startsWith('ResizeObserver loop')) console.error('Zelna: error', message)
})

watchMemory()

/** For whoever looks inside: it stands before the start, and nobody else loads it. */
const lookInside = rareRoom(() => import('../debug/object/index.view.ts'))

async function start(): Promise<void> {
  if (debugging) await lookInside.load().catch(() => {})
  await boot()
}
start().catch((error: unknown) => showBootError(error))
