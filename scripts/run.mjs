/**
 * Starts a command of package.json on a fresh clone: checks Node, installs what is missing, then runs scripts/<name>.ts.
 * Plain JavaScript of an old style, because it is read before anything is installed, and by a Node that may be too old.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const wanted = [20, 12]
const [major, minor] = process.versions.node.split('.').map(Number)
if (major < wanted[0] || (major === wanted[0] && minor < wanted[1])) {
  console.error(`Zelna needs Node ${wanted.join('.')} or newer; this is ${process.versions.node}.`)
  process.exit(1)
}
// Between npm and this process stands a shell, which keeps npm's signals to itself: it ends, and whatever runs here with it.
const shell = process.ppid
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid === shell || process.kill(process.pid, 'SIGTERM'), 500).unref()
process.chdir(root)
install()

// The command gets its own words only, as if it had been started by itself.
const [command] = process.argv.splice(2, 1)
const { register } = await import('tsx/esm/api')
register()
try {
  await import(`./${command}.ts`)
} catch (error) {
  console.error(error?.constructor?.name === 'Plain' ? error.message : error)
  process.exit(1)
}

/** npm leaves a copy of what it installed: a lock file that asks for more means that something is missing. */
function install() {
  const read = (file) => (existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).packages : {})
  const there = read('node_modules/.package-lock.json')
  const missing = Object.entries(read('package-lock.json')).some(([path, { version, optional }]) =>
    path && !optional && there[path]?.version !== version)
  if (!missing) return
  console.log('Installing what is missing…')
  const npm = process.env.npm_execpath
  const done = npm
    ? spawnSync(process.execPath, [npm, 'ci', '--loglevel=error'], { stdio: ['ignore', 'ignore', 'inherit'] })
    : spawnSync('npm', ['ci', '--loglevel=error'], { stdio: ['ignore', 'ignore', 'inherit'], shell: true })
  if (done.status !== 0) {
    console.error('The packages could not be installed: is there a network, and may this user write here? If not, run npm ci as the one who may.')
    process.exit(1)
  }
}
