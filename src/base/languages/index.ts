/** Every language but Russian and English, which stand in texts/. What one lacks is English there. */
import type { Words } from '../text.ts'
import { am } from './am.ts'
import { de } from './de.ts'
import { el } from './el.ts'
import { eo } from './eo.ts'
import { es } from './es.ts'
import { fr } from './fr.ts'
import { ha } from './ha.ts'
import { hr } from './hr.ts'
import { ig } from './ig.ts'
import { it } from './it.ts'
import { me } from './me.ts'
import { mk } from './mk.ts'
import { om } from './om.ts'
import { pcm } from './pcm.ts'
import { pt } from './pt.ts'
import { sq } from './sq.ts'
import { sr } from './sr.ts'
import { sw } from './sw.ts'
import { tr } from './tr.ts'
import { uk } from './uk.ts'
import { yo } from './yo.ts'

export const languages: Record<string, Words> = {
  uk, es, it, fr, de, sr, hr, me, mk, sq, el, eo, sw, pcm, ha, yo, om, am, ig, pt, tr,
}
