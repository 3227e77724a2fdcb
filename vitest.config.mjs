import { defineConfig } from 'vitest/config'
import { markdownText } from './scripts/markdown-text.mjs'

export default defineConfig({
  plugins: [markdownText()],
  test: {
    include: ['{common,platform,main,bridge,renderer,tests}/**/*.test.{ts,tsx}'],
    testTimeout: 30_000,
    hookTimeout: 30_000,
    pool: 'forks',
    // Journeys share a busy machine with everything else there: a test that fails only once is told, not fatal.
    retry: process.env.CI ? 1 : 0,
  },
})
