/** Names: whether they are here, and written ones, looked up and opened as a press on them does. */
import { state } from '../state/state.ts'
import { linkParse, openNameRef, type ParsedLink } from '../store/index.ts'
import { hasNames, namesRoomNow } from './late.ts'
import { screens } from './screens/late.view.ts'

const nameIn = (text: string): ParsedLink | undefined => {
  const link = linkParse(text)
  return link?.ok && link.kind === 'name' ? link : undefined
}

export const open = {
  ns: () => ({ enabled: hasNames(), loaded: !!namesRoomNow(), vault: Object.keys(state.nsVault) }),
}

export const driven = {
  async nameResolve(text: string) {
    const name = nameIn(text)
    return name ? namesRoomNow()?.resolveName(name.canon + name.path) ?? { err: 'unavailable' } : null
  },
  async openName(text: string): Promise<null | void> {
    const name = nameIn(text)
    return name ? openNameRef(name) : null
  },
  /** What its button would open stands in `__slkOpened`, and nothing opens. */
  async siteCard(text: string, path = '/', canSignIn = false): Promise<boolean> {
    const name = nameIn(text)
    if (!name || name.zone === 'nick') return false
    const opened: boolean[] = []
    Object.assign(globalThis, { __slkOpened: opened })
    ;(await screens.load()).openSiteCard(name.canon, path, ({ login }) => void opened.push(login), canSignIn === true)
    return true
  },
}
