/**
 * The engine forgets its proxy when it ends, and the page gives it back at each start. Should that fail, relays would see the
 * address that the proxy was to hide: then none is called before somebody has decided.
 */
import { applyTransportPolicy, clocks, updateStatus } from '../../net/index.ts'
import { netLogRedact } from '../../transport/index.ts'
import { pushProxy } from './calls.ts'
import { keptProxy } from './stored.ts'

/** Why the kept proxy is not in force; undefined while all is well. */
export let trouble: string | undefined
/** Shows the question, or takes it away. */
export const guardView = { paint: (): void => {} }
/** Nobody who stands before a locked account is asked about its proxy. */
let mayAsk = false

let booted: Promise<void> | undefined

function judge(err: string | undefined): void {
  trouble = err && netLogRedact(err)
  if (mayAsk) guardView.paint()
  // The first dials of this page look by themselves.
  if (!clocks.bootAt) return
  void applyTransportPolicy()
  updateStatus()
}

/** The account is open, and wants its relays. */
export function askAboutProxy(): void {
  if (mayAsk) return
  mayAsk = true
  guardView.paint()
}

/** Once a page. */
export const bootProxy = (): Promise<void> => (booted ??= giveProxy())

export async function giveProxy(): Promise<void> {
  const uri = keptProxy()
  if (uri === null) return judge('unreadable')
  if (!uri) return
  const outcome = await pushProxy(uri, allowAgain)
  if (!outcome.ok) judge(outcome.err)
  else if (trouble) allowAgain()
}

/** A proxy holds, or somebody goes without. */
export function allowAgain(): void {
  if (trouble !== undefined) judge(undefined)
}
