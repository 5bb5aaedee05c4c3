/** A long file that begins last keeps everybody waiting. A fresh clone does not know yet which ones are long. */
import { BaseSequencer, type TestSpecification } from 'vitest/node'

const LONGEST = [
  'scripts/simulation/groups', 'scripts/simulation/scenes', 'src/names/own/own', 'scripts/simulation/stories', 'relay/links/links', 'src/channels/',
  'src/registry/money/money', 'src/names/first/first', 'scripts/simulation/registry/', 'src/wallet/account/account',
  'test/names', 'test/backup', 'test/groups', 'test/installed', 'test/files-chat', 'test/calls', 'test/frame', 'test/gallery', 'test/conversation', 'test/people',
]
const placeOf = ({ moduleId }: TestSpecification): number => {
  const at = LONGEST.findIndex((path) => moduleId.includes(`/${path}`))
  return at < 0 ? LONGEST.length : at
}

export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    return (await super.sort(files)).sort((a, b) => placeOf(a) - placeOf(b))
  }
}
