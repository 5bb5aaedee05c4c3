/** The one list that joins the areas' texts. */
import type { TextTable } from '../text.ts'

export const texts: TextTable = {}
