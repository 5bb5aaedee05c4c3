/**
 * What one relay bears of this client. It answers sixty requests a second on a connection and refuses the rest, whoever asked:
 * a film that is fetched while another one leaves would take the chat's answers. So files take only what the chat leaves over.
 * Calls and releases have connections of their own.
 */
import type { RelayChannel, RelayEntry } from './types.ts'
import { rest } from './world.ts'

const LOOK_MS = 50
/** In a second, of everything on the connection. The chat asks for less than the difference, and is never held up. */
const FILE_RPS = 45

const asked = new WeakMap<RelayChannel, number[]>()
const lately = (channel: RelayChannel): number[] => (asked.get(channel) ?? []).filter((at) => performance.now() - at < 1000)

/** Every request passes here. */
export const noteRequest = (channel: RelayChannel): unknown => asked.set(channel, [...lately(channel), performance.now()])

export const bearsFile = ({ anonCh }: RelayEntry): boolean => lately(anonCh).length < FILE_RPS

/** Settles when a piece of a file may be asked for or given there, or the relay is gone. */
export async function turnOfFile(relay: RelayEntry): Promise<void> {
  while (relay.anonCh.ready() && !bearsFile(relay)) await rest(LOOK_MS)
}
