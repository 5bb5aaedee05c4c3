/** The names' room of a page that was built for a network of the first registry. */
import type { NamesRoom } from '../types.ts'
import { beginWith } from '../room.ts'
import { FirstChain } from './chain.ts'
import { beginFirst, type FirstRoom } from './own.ts'

let deeds: FirstRoom | undefined
/** For the screens that only this registry has. */
export const firstRoom = (): FirstRoom | undefined => deeds

export async function begin(file: string): Promise<NamesRoom> {
  let chain!: FirstChain
  const room = await beginWith(file, async (known, moved) => (chain = await FirstChain.open(known, moved)), (ground) => (deeds = beginFirst(ground, chain)))
  return {
    ...room,
    async resolveName(name) {
      const found = await room.resolveName(name)
      // Somebody may have given it to this account.
      void deeds!.adopt(name).catch(() => {})
      return found
    },
  }
}
