import { defineConfig } from 'vitest/config'
import { markdownText } from './scripts/markdown-text.mjs'

export default defineConfig({
  plugins: [markdownText()],
  test: {
    include: ['{common,locales,platform,main,bridge,renderer,tests}/**/*.test.{ts,tsx}'],
    testTimeout: 30_000,
    hookTimeout: 30_000,
    pool: 'forks',
    // No test installs a connector's program by itself.
    env: { KORVANE_CONNECTOR_PREPARE: '0' },
  },
})
