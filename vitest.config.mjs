import { defineConfig } from 'vitest/config'
import { BaseSequencer, parseCLI } from 'vitest/node'
import { markdownText } from './scripts/markdown-text.mjs'
import { LONGEST_JOURNEY_MS, LONGEST_MODULE_TEST_MS, LONGEST_WAIT_MS } from './tests/time-limits.ts'

/** Vitest begins with the largest files. These take longer than they look, and would leave the other cores idle at the end. */
const LONG_JOURNEYS =
  /tests\/(no-message-lost|deliveries|schedules|previews|workflows|documents|sign-in|restart|switching|trouble|roles)\./

class LongFirst extends BaseSequencer {
  async sort(files) {
    const isLong = ({ moduleId }) => LONG_JOURNEYS.test(moduleId)
    return (await super.sort(files)).sort((one, other) => isLong(other) - isLong(one))
  }
}

export default defineConfig({
  plugins: [markdownText()],
  test: {
    testTimeout: LONGEST_MODULE_TEST_MS,
    hookTimeout: LONGEST_MODULE_TEST_MS,
    pool: 'forks',
    sequence: { sequencer: LongFirst },
    setupFiles: ['tests/patience.ts'],
    expect: { poll: { timeout: LONGEST_WAIT_MS } },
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
        test: {
          name: 'journeys',
          include: ['tests/**/*.test.ts'],
          testTimeout: LONGEST_JOURNEY_MS,
          hookTimeout: LONGEST_JOURNEY_MS,
          maxWorkers:
            parseCLI(['vitest', ...process.argv.slice(2)], { allowUnknownOptions: true }).options.maxWorkers ?? '60%',
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
