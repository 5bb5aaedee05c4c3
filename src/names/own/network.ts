/**
 * Which network the account's names stand in. One that began with nothing knows none of them: they are put aside, and come back
 * with a page of their own network. Of what was still to be registered the claims begin anew.
 */
import { hex } from '../../base/bytes.ts'
import { may } from '../../vault/index.ts'
import { namesRecord } from '../record.ts'
import type { Chain } from '../types.ts'
import { changeOwn, ownRecord, type KeptName } from './record.ts'

/** Any other name is there to be looked for again. */
const isWanted = ({ held, claim }: KeptName): boolean => !held && !!claim && !claim.paid
const anew = (name: KeptName): KeptName => ({ ...name, claim: { at: 0, dead: 0, step: 'work', ...(name.claim?.ack && { ack: name.claim.ack }) } })

export function settleNetwork({ trust, goesOn = false }: Pick<Chain, 'trust' | 'goesOn'>): void {
  const own = ownRecord()
  const chain = hex(trust.chain)
  if (!own || own.chain === chain || !may('represent')) return
  changeOwn((own) => {
    const { chain: before, names, queues, main, away } = own
    own.chain = chain
    if (!before || goesOn) return
    const back = away?.chain === chain ? away : { names: names.filter(isWanted).map(anew) }
    own.away = { chain: before, names, ...(queues && { queues }), ...(main && { main }) }
    delete own.queues
    delete own.main
    Object.assign(own, back, { chain })
    const lost = { names: names.some(({ held }) => held), vouchers: !!namesRecord().nsWallet2 }
    if (away?.chain !== chain && (lost.names || lost.vouchers)) own.anew = lost
  })
}
