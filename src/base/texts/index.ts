/** The one list that joins the areas' texts. A key lives in one area; the text check finds one that is written twice. */
import type { TextTable } from '../text.ts'
import { android } from './android.ts'
import { avatars } from './avatars.ts'
import { backup } from './backup.ts'
import { boot } from './boot.ts'
import { calls } from './calls.ts'
import { channels } from './channels.ts'
import { chat } from './chat.ts'
import { codes } from './codes.ts'
import { common } from './common.ts'
import { contacts } from './contacts.ts'
import { dates } from './dates.ts'
import { debug } from './debug.ts'
import { desktop } from './desktop.ts'
import { desktopNetwork } from './desktop-network.ts'
import { disguise } from './disguise.ts'
import { domains } from './domains.ts'
import { files } from './files.ts'
import { groups } from './groups.ts'
import { list } from './list.ts'
import { lock } from './lock.ts'
import { media } from './media.ts'
import { messaging } from './messaging.ts'
import { names } from './names.ts'
import { net } from './net.ts'
import { network } from './network.ts'
import { people } from './people.ts'
import { photos } from './photos.ts'
import { pictures } from './pictures.ts'
import { platform } from './platform.ts'
import { settings } from './settings.ts'
import { sos } from './sos.ts'
import { updater } from './updater.ts'
import { vault } from './vault.ts'
import { video } from './video.ts'
import { voice } from './voice.ts'
import { wallet } from './wallet.ts'

export const texts: TextTable = {
  ...android,
  ...avatars,
  ...backup,
  ...boot,
  ...calls,
  ...channels,
  ...chat,
  ...codes,
  ...common,
  ...contacts,
  ...dates,
  ...debug,
  ...desktop,
  ...desktopNetwork,
  ...disguise,
  ...domains,
  ...files,
  ...groups,
  ...list,
  ...lock,
  ...media,
  ...messaging,
  ...names,
  ...net,
  ...network,
  ...people,
  ...photos,
  ...pictures,
  ...platform,
  ...settings,
  ...sos,
  ...updater,
  ...vault,
  ...video,
  ...voice,
  ...wallet,
}
