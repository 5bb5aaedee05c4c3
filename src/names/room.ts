/** Everything behind the door of names: it begins here, is told of the network here, and ends here. */
import { Ends } from '../base/ends.ts'
import { now } from '../base/time.ts'
import { sriText } from '../base/verified.ts'
import { hasMoney } from '../registry/index.ts'
import { conversationGone } from '../state/news.ts'
import { job } from '../vault/index.ts'
import { Registry } from './chain/index.ts'
import { known } from './found/pins.ts'
import { forgetAnswers, Found } from './found/resolve.ts'
import { Unasked } from './found/unasked.ts'
import { nsGatesPoke } from './gates.ts'
import { siteAsked, tellNames } from './now.ts'
import { beginOwn } from './own/index.ts'
import { FarMail } from './road/mail.ts'
import { canStream } from './road/stream.ts'
import { Sites } from './sites/open.ts'
import type { Ground, NamesRoom, Own } from './types.ts'
import { startWork } from './stamps/miner.ts'

const GATES_MS = 1500
const seconds = (): number => Math.floor(now() / 1000)

/** What is followed of a registry, whichever it is. */
export type Followed = Omit<Pick<Registry, keyof Registry>, 'trust'> & Ground['chain']

/** `file`: where this page keeps the first block of its network. */
export const begin = (file: string): Promise<NamesRoom> => beginWith(file, Registry.open, beginOwn)

export async function beginWith(
  file: string, follow: (known: string, moved: () => void) => Promise<Followed>, beginMine: (ground: Ground) => Own,
): Promise<NamesRoom> {
  if (!file) throw new Error('this page knows no network of names')
  let own: Own | undefined
  let isTold = false
  // A burst of changes is one repaint.
  const moved = (): void => {
    if (isTold) return
    isTold = true
    queueMicrotask(() => {
      isTold = false
      if (!own) return
      const noMoney = chain.money.prices.some((price) => price > 0) && !hasMoney(chain.money)
      tellNames({
        names: own.names(), network: chain.network, prepared: own.prepared(), requests: true, ...own.news(), ...(noMoney && { noMoney }),
        sync: { ...chain.sync, ...unasked.left },
      })
    })
  }
  const chain = await follow(await sriText(file), moved)
  const ends = new Ends()
  ends.add(() => chain.close())
  const work = ends.own(startWork())
  const found = new Found(chain, work.blind)
  const unasked = ends.own(new Unasked(chain, found))
  const sites = ends.own(new Sites(chain, found, work.blind, (news) => siteAsked.emit(news)))
  const { steady } = chain.road
  ends.own(job({ name: 'steady stream', needs: 'publish', due: () => steady.due(), run: () => steady.run() }))
  const schedule = ends.own(job({ name: 'names', needs: 'publish', due: () => unasked.due(), run: (item) => unasked.run(item) }))
  const ground: Ground = { road: chain.road, chain, work, moved }
  const mine = own = beginMine(ground)
  ends.add(mine.wipe)
  ends.every(GATES_MS, nsGatesPoke)
  void forgetAnswers()
  ends.add(conversationGone.on(() => void forgetAnswers()))
  moved()
  return {
    ...mine,
    ...known,
    ground,
    mail: new FarMail(chain.road, () => chain.places),
    used() {
      chain.use()
      moved()
    },
    resolveName: (name) => found.resolve(name),
    available: (name) => found.available(name),
    openSite: (name, path, login) => sites.open(name, path, login),
    canSignIn: sites.canSignIn,
    ...(canStream() && { steady }),
    diag: () => ({ ...chain.road.entries.diag, pin: { h: chain.trust.pin.height, age: seconds() - chain.trust.pin.time } }),
    netMoved() {
      chain.netMoved()
      moved()
      schedule.look()
    },
    wipe: () => ends.end(),
  }
}
