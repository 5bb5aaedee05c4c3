/** What is typed into the settings and not saved yet, and the way to a phone's network. */
import { el } from '../../kit/index.view.ts'
import { netPane } from '../../net/index.ts'
import { place } from '../nav/place.ts'
import { serversChanged } from './network.view.ts'
import { openSettings, setSettingsTab } from './page.view.ts'

export const settings = {
  settingsDirty: () => (place.settings ? [...(serversChanged() ? ['servers'] : []), ...(netPane?.unsaved() ? ['ygg'] : [])] : []),
  openZnsNet() {
    openSettings()
    setSettingsTab('net')
    el('znsNet')?.scrollIntoView()
  },
}
