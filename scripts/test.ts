/** `npm test`: the checks, the unit tests, then people in real browsers, as far as five minutes go. */
import { runChecks } from './checks.ts'
import { runTests } from './tests.ts'

const checks = await runChecks()
const passed = checks.filter(({ sound }) => sound).length
runTests(['--tagsFilter=!long'], { passed, failed: checks.length - passed })
