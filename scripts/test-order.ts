/** A long file that begins last keeps everybody waiting. A fresh clone does not know yet which ones are long. */
import { BaseSequencer, type TestSpecification } from 'vitest/node'

const LONGEST = [
  'simulation/stories-groups', 'simulation/scenes.', 'simulation/groups', 'names/asked.network', 'simulation/stories.', 'simulation/scenes-files',
  '.network.', 'simulation/calls', 'simulation/registry/agreement',
  'names/own/own', 'registry/money/money', 'channels/channels', 'links/links', 'relay/names/state', 'wallet/account/account', 'importing/adopt', 'lock/lock',
  'test/gallery', 'test/lock', 'test/backup', 'test/installed', 'test/frame', 'test/people', 'test/files-chat', 'test/names', 'test/page', 'test/conversation',
  'test/groups', 'test/calls', 'test/outage', 'test/channels', 'test/desktop', 'test/inside',
]
const placeOf = ({ moduleId }: TestSpecification): number => {
  const at = LONGEST.findIndex((path) => moduleId.includes(path))
  return at < 0 ? LONGEST.length : at
}

export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    return (await super.sort(files)).sort((a, b) => placeOf(a) - placeOf(b))
  }
}
