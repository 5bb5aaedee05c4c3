/** The one list that joins the areas' texts. A key lives in one area; the text check finds one that is written twice. */
import type { TextTable } from '../text.ts'
import { avatars } from './avatars.ts'
import { backup } from './backup.ts'
import { boot } from './boot.ts'
import { calls } from './calls.ts'
import { channels } from './channels.ts'
import { chat } from './chat.ts'
import { codes } from './codes.ts'
import { common } from './common.ts'
import { contacts } from './contacts.ts'
import { disguise } from './disguise.ts'
import { files } from './files.ts'
import { groups } from './groups.ts'
import { list } from './list.ts'
import { lock } from './lock.ts'
import { media } from './media.ts'
import { messaging } from './messaging.ts'
import { net } from './net.ts'
import { people } from './people.ts'
import { photos } from './photos.ts'
import { pictures } from './pictures.ts'
import { platform } from './platform.ts'
import { settings } from './settings.ts'
import { sos } from './sos.ts'
import { vault } from './vault.ts'
import { video } from './video.ts'
import { voice } from './voice.ts'

export const texts: TextTable = {
  ...common,
  ...avatars,
  ...backup,
  ...boot,
  ...calls,
  ...channels,
  ...chat,
  ...codes,
  ...contacts,
  ...disguise,
  ...files,
  ...groups,
  ...list,
  ...lock,
  ...media,
  ...messaging,
  ...net,
  ...people,
  ...photos,
  ...pictures,
  ...platform,
  ...settings,
  ...sos,
  ...vault,
  ...video,
  ...voice,
}
