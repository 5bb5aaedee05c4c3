import { spawn } from 'node:child_process'
import { checkImports } from './check-imports.ts'
import { checkTexts } from './check-texts.ts'

export interface Check {
  name: string
  sound: boolean
}

/** Everything that can be said of the code without running it. Prints what is wrong, and what to do about it. */
export async function runChecks(): Promise<Check[]> {
  const types = new Promise<boolean>((resolve) => {
    spawn(process.execPath, ['node_modules/typescript7/bin/tsc', '--noEmit'], { stdio: 'inherit' }).once('exit', (code) => resolve(code === 0))
  })
  const told = (problems: string[]): boolean => {
    for (const problem of problems) console.error(problem)
    return problems.length === 0
  }
  const imports = told(checkImports())
  const texts = told(await checkTexts())
  const checks = [{ name: 'types', sound: await types }, { name: 'imports', sound: imports }, { name: 'texts', sound: texts }]
  for (const { name, sound } of checks) console.log(`${sound ? '✓' : '×'} ${name}`)
  return checks
}
