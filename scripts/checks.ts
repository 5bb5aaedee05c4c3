import { execFile } from 'node:child_process'
import { adviceOnMarks, checkFate } from './check-fate.ts'
import { checkImports } from './check-imports.ts'
import { checkStyles } from './check-styles.ts'
import { checkTexts } from './check-texts.ts'

export interface Check {
  name: string
  sound: boolean
}

/** Everything that can be said of the code without running it. Prints what is wrong, and what to do about it. */
export async function runChecks(): Promise<Check[]> {
  const run = (...command: string[]) => new Promise<boolean>((resolve) => {
    execFile(process.execPath, command, (error, said) => {
      if (error) console.error([said.trim(), adviceOnMarks(said)].filter(Boolean).join('\n'))
      resolve(!error)
    })
  })
  const types = run('node_modules/typescript7/bin/tsc', '--noEmit')
  // Whoever forgets to wait for a save sends before it: mark what may run alone with `void`.
  const promises = run(
    'node_modules/oxlint/bin/oxlint', '--type-aware', '--format=unix', '-A', 'all', '-D', 'typescript/no-floating-promises',
    '--ignore-pattern', '**/*.test.ts', 'src', 'relay',
  )
  const told = (problems: string[]): boolean => {
    for (const problem of problems) console.error(problem)
    return problems.length === 0
  }
  const imports = told(checkImports())
  const texts = told(await checkTexts())
  const styles = told(checkStyles())
  const fate = told(checkFate())
  const checks = [
    { name: 'types', sound: await types }, { name: 'awaited promises', sound: await promises }, { name: 'imports', sound: imports },
    { name: 'texts', sound: texts }, { name: 'styles', sound: styles }, { name: 'what became of messages', sound: fate },
  ]
  for (const { name, sound } of checks) console.log(`${sound ? '✓' : '×'} ${name}`)
  return checks
}
