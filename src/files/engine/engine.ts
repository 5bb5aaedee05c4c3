/** All that touches the bytes of files. It runs on a thread of its own where there is one, else in the page's. */
import { keepFile } from './keep.ts'
import {
  closeSend, erasePlaces, forgetSend, linkOf, markBits, newSend, priceIn, priceRequest, sealPieces,
} from './send.ts'
import { assemble, closeFetch, erasesFor, forgetFetch, openFetch, readRequest, settleFetch, takeAnswer } from './fetch.ts'

const calls = {
  keepFile, newSend, sealPieces, linkOf, markBits, erasePlaces, priceRequest, priceIn, closeSend, forgetSend,
  openFetch, readRequest, takeAnswer, settleFetch, assemble, erasesFor, closeFetch, forgetFetch,
}
type Calls = typeof calls

/** The same calls, answered later. */
export type Engine = { [K in keyof Calls]: (...given: Parameters<Calls[K]>) => Promise<Awaited<ReturnType<Calls[K]>>> }

export type EngineCall = { [K in keyof Calls]: { op: K; given: Parameters<Calls[K]> } }[keyof Calls]

export async function answer({ op, given }: EngineCall): Promise<unknown> {
  return (calls[op] as (...args: unknown[]) => unknown)(...given)
}
