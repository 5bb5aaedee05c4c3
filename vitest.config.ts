import { defineConfig } from 'vitest/config'
import { LongestFirst } from './scripts/test-order.ts'

/** For what hangs: a busy machine is only slow. A wait for something to see ends earlier, and says for what. */
const patience = { testTimeout: 240_000, hookTimeout: 240_000, expect: { poll: { timeout: 60_000 } } }

export default defineConfig({
  test: {
    tags: [{ name: 'long', description: 'A journey for `npm run journeys`: `npm test` leaves it out.' }],
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.ts', 'relay/**/*.test.ts', 'shells/**/*.test.ts', 'scripts/**/*.test.ts'],
          exclude: ['**/*.network.test.ts'],
          ...patience,
        },
      },
      {
        test: {
          name: 'network',
          include: ['**/*.network.test.ts'],
          exclude: ['node_modules/**'],
          ...patience,
          // Each has several relays that live through hours in a minute: without a processor of their own they take each other for silent.
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
      {
        test: {
          name: 'browser',
          include: ['test/**/*.test.ts'],
          globalSetup: 'test/setup.ts',
          setupFiles: 'test/pictures.ts',
          ...patience,
          // Each keeps one core and a half busy: more at once only hold each other up.
          maxWorkers: 5,
          // After the others, which answer sooner.
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
