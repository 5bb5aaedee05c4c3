/** `npm run journeys`: every test there is, also what `npm test` has no time for. */
import { hasWebKit, WEBKIT } from '../test/webkit.ts'
import { install, runTests } from './tests.ts'

// Where it can't be had, its journey says so and is left out.
if (!hasWebKit()) install(WEBKIT)
runTests([])
