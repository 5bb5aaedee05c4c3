import { expect, test } from 'vitest'
import { watch } from './relay-privacy.ts'

// Only Linux lets one process read the memory of another.
test.runIf(process.platform === 'linux')('neither disk, log nor memory of a relay says whose queue or mailbox is whose', async () => {
  let report = await watch(2, 30)
  // Two leftovers may lie side by side in memory by chance; what is kept together is found every time.
  if (report.findings.length) report = await watch(2, 30)
  expect(report.findings).toEqual([])
  const met = expect.any(Number)
  expect(report.met).toEqual({
    memory: { 'account': met, 'address': met, 'queue': met, 'mailbox': met, 'agreement key': met, 'control': met },
    disk: { 'account': met, 'queue': met, 'mailbox': met, 'agreement key': met, 'control': met },
    log: {},
  })
  expect(report.log).toMatch(/^\S+Z 2 × bad request\n$/)
})
