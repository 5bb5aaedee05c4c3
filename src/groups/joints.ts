/** What the floors above ask of groups. Called once by `src/app`, before the record is loaded. */
import { plugNeighbours } from '../messaging/index.ts'
import { plugNote } from '../vault/index.ts'
import { flushGroups, groupCopiesLost, groupCopyLeft, memberAnew } from './duties.ts'
import { joinGroupFiles } from './files.ts'
import { takeSigned } from './operations.ts'
import { emptied, takeSaid, takeUnsaid } from './talk.ts'

export function joinGroups(): void {
  joinGroupFiles()
  plugNote('group text', takeSaid)
  plugNote('gone group text', takeUnsaid)
  plugNote('cleared group', emptied)
  plugNote('signed', takeSigned)
  plugNeighbours({ flushGroups: () => void flushGroups(), groupCopiesLost, groupCopyLeft, memberAnew })
}
