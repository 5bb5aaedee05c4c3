import { createHook } from 'node:async_hooks'
const made = new WeakMap<object, string>()
Error.stackTraceLimit = 12
createHook({ init(_id, type, _t, resource) { if (type === 'PROMISE') made.set(resource, new Error().stack!) } }).enable()
process.on('unhandledRejection', (reason, promise) => { console.log('UNHANDLED', String(reason), made.get(promise)); process.exit() })
const { playStorm } = await import('./simulation/registry/storms.ts')
for (let seed = Number(process.argv[2]); seed < 70; seed++) { const r = await playStorm(seed); console.log(seed, r.faults) }
