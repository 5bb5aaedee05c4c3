/**
 * Who may look inside the running client. Both are read once, when the page loads: nothing that runs later can open what was
 * closed then.
 */
import { device } from './device.ts'

/** The browser itself says that a program drives it, as in tests. */
export const driven: boolean = globalThis.navigator?.webdriver === true
/** That, or a person who switched the network's diagnosis on before this start. */
export const debugging: boolean = driven || device.isOn('zelna_debug')
