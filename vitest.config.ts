import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: { include: ['src/**/*.test.ts', 'relay/**/*.test.ts', 'shells/**/*.test.ts', 'scripts/**/*.test.ts'] },
})
