/** What came out of each file of tests, and which of them may have failed for want of processor alone. */
import { writeFileSync } from 'node:fs'
import { relative } from 'node:path'
import type { Reporter, SerializedError, TestModule, Vitest } from 'vitest/node'

export interface Outcome {
  file: string
  /** People in real browsers, and relays with a fast clock: the only tests that a busy machine can break. */
  hurried: boolean
  passed: number
  failed: number
}
export interface Tally {
  files: Outcome[]
  /** Errors that belong to no file. */
  stray: number
}

/** More of them at once are no accident. */
const SECOND_TRIES = 5

export function toRepeat({ files }: Tally): string[] {
  const failed = files.filter((one) => one.hurried && one.failed).map(({ file }) => file)
  return failed.length <= SECOND_TRIES ? failed : []
}

/** `again`: the same files, each run alone. Their first outcome no longer counts. */
export function settle(first: Tally, again: Tally = { files: [], stray: 0 }): { passed: number; failed: number; onlyAlone: string[] } {
  const repeated = new Map(again.files.map((one) => [one.file, one]))
  const last = first.files.map((one) => repeated.get(one.file) ?? one)
  const sum = (key: 'passed' | 'failed'): number => last.reduce((all, one) => all + one[key], 0)
  return { passed: sum('passed'), failed: sum('failed') + first.stray + again.stray, onlyAlone: again.files.filter(({ failed }) => !failed).map(({ file }) => file) }
}

/** Vitest's own report leaves out errors that no test could catch. */
export default class implements Reporter {
  #root = ''

  onInit({ config }: Vitest): void {
    this.#root = config.root
  }

  onTestRunEnd(modules: readonly TestModule[], errors: readonly SerializedError[]): void {
    const from = errors.map((error) => (error as { VITEST_TEST_PATH?: string }).VITEST_TEST_PATH ?? '')
    const files = modules.map((module): Outcome => {
      const count = (state: 'passed' | 'failed') => [...module.children.allTests(state)].length
      const stray = from.filter((path) => path === module.moduleId).length
      // A file that cannot be loaded has no test that could fail.
      const failed = count('failed') || (module.state() === 'failed' ? 1 : 0)
      return { file: relative(this.#root, module.moduleId), hurried: module.project.name !== 'unit', passed: count('passed'), failed: failed + stray }
    })
    const paths = new Set(modules.map(({ moduleId }) => moduleId))
    const tally: Tally = { files, stray: from.filter((path) => !paths.has(path)).length }
    writeFileSync(process.env.ZELNA_TALLY!, JSON.stringify(tally))
  }
}
