/** What the phone's system does for any app: it shares text, rings later, and lets an app work on while nobody looks. */
import type { Methods } from '../bridge.ts'
import type { Notice } from '../notices.ts'
import type { LockPolicy } from './lock.ts'

type Later = Notice & { delayMs: number }

export class Services {
  /** Handed to other apps, in order. */
  readonly shared: { title: string; text: string }[] = []
  /** Sites that the phone's browser was given. */
  readonly visited: string[] = []
  /** The owner lets the app work in the background. */
  exempt = false
  /** How large the owner likes text, in all apps. */
  textSize = 1
  #ownsText = false

  constructor(private readonly phone: LockPolicy, private readonly show: (notice: Notice) => void) {}

  #text = () => ({ v: 1, src: 'android', scale: this.textSize, body: this.textSize, pinned: this.#ownsText })

  #showLater({ delayMs, ...notice }: Later): void {
    setTimeout(() => this.phone.inFront || this.show(notice), delayMs).unref()
  }

  readonly methods: Methods = {
    'ZelnaA11y.claim': () => {
      this.#ownsText = true
      return this.#text()
    },
    'ZelnaA11y.get': () => this.#text(),
    'ZelnaVault.batteryState': () => ({ exempt: this.exempt }),
    'ZelnaVault.batteryOpt': () => void (this.exempt = true),
    'ZelnaLink.open': ({ url }: { url: string }) => {
      this.visited.push(url)
      console.log(`[the browser opens] ${url}`)
    },
    'ZelnaShare.text': (content: { title: string; text: string }) => {
      this.shared.push(content)
      console.log(`[shared] ${content.title}: ${content.text}`)
    },
    // Whoever looks at the app by then has seen what came.
    'ZelnaNotices.showAt': (later: Later) => this.#showLater(later),
    // Beside the other one, never in its place.
    'ZelnaNotices.notifyWalletAt': (later: Later) => this.#showLater(later),
  }
}
