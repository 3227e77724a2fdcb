import { defineConfig } from 'vitest/config'
import { markdownText } from './scripts/markdown-text.mjs'

export default defineConfig({
  plugins: [markdownText()],
  test: {
    testTimeout: 30_000,
    hookTimeout: 30_000,
    pool: 'forks',
    setupFiles: ['tests/patience.ts'],
    expect: { poll: { timeout: 15_000 } },
    // No test installs a connector's program by itself.
    env: { KORVANE_CONNECTOR_PREPARE: '0' },
    projects: [
      {
        extends: true,
        test: { name: 'modules', include: ['{common,locales,platform,main,bridge,renderer}/**/*.test.{ts,tsx}'] },
      },
      {
        extends: true,
        // A journey is a dozen processes. They come afterwards, and fewer at a time than there are cores.
        test: { name: 'journeys', include: ['tests/**/*.test.ts'], maxWorkers: '60%', sequence: { groupOrder: 1 } },
      },
    ],
  },
})
