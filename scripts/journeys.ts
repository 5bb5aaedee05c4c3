/** `npm run journeys`: all that people do in real browsers, also what `npm test` has no time for. */
import { runTests } from './tests.ts'

runTests(['--project=browser'])
