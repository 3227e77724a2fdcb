/*
 * Checks two helpers of the agent backend without starting an agent: how paths are classified and
 * compared, and how token counts add up over messages and turns.
 */
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'

// Hoisted above the imports, and the modules under test are imported dynamically after it, so they
// find the variable set while they load.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
const { PathProcessor } = await import('./path-processor')
const { UsageTracker } = await import('./usage-tracker')

// The two answers are independent: `b.yml` has a type without being a configuration file, and
// `other.json` shows that its folder alone isn't enough.
it.each([
  ['/a/.korvane/workspaces/labels.json', true, 'json'],
  ['/a/.drellis-agent/config.json', true, 'json'],
  ['/a/.korvane/other.json', false, 'json'],
  ['/a/.korvane/skills/pdf/SKILL.md', true, 'md'],
  ['/a/notes/SKILL.MD', false, 'md'],
  ['~/project/.env.local', true, 'env'],
  ['/a/.env.json', true, 'json'],
  ['/a/pyproject.toml', true, 'toml'],
  ['/a/b.yml', false, 'yaml'],
  ['/a/b.ts', false, undefined],
])('%s is a configuration file: %s, of type %s', (path, isConfigFile, type) => {
  const paths = new PathProcessor()
  expect([paths.isConfigFile(path), paths.getConfigType(path)]).toEqual([isConfigFile, type])
})

it('finds its way in a home folder', () => {
  const paths = new PathProcessor({ homeDir: '/home/ada' })
  expect(['~', '~/a', '~bob/a'].map(path => paths.expandTilde(path))).toEqual([
    '/home/ada',
    join('/home/ada', 'a'),
    '~bob/a',
  ])
  // `/a/bc` begins with the same text as `/a/b` but is a sibling, so a bare prefix comparison
  // would fail here.
  expect(['/a/b', '/a/b/c', '/a/bc'].map(path => paths.isWithinDirectory(path, '/a/b'))).toEqual([true, true, false])
})

it('tells how full the context window is', () => {
  const onUsageUpdate = vi.fn()
  const usage = new UsageTracker({ contextWindow: 1000, onUsageUpdate })
  expect([usage.getContextUsagePercent(), usage.getCacheHitRate()]).toEqual([undefined, 0])

  // The input is 300 + 400 + 100 = 800 tokens; output doesn't count towards the window. The hit
  // rate stays 0 until the turn completes, then is 400 / 800 = 0.5.
  usage.recordMessageUsage({ inputTokens: 300, cacheReadTokens: 400, cacheCreationTokens: 100, outputTokens: 5 })
  expect(onUsageUpdate).toHaveBeenCalledWith({ inputTokens: 800, contextWindow: 1000, cacheHitRate: 0 })
  expect(usage.isContextFilling()).toBe(false)
  usage.recordTurnComplete()
  expect(usage.getSessionUsage()).toMatchObject({ totalInputTokens: 800, totalOutputTokens: 5, messageCount: 1 })
  expect(usage.getCacheHitRate()).toBe(0.5)

  usage.recordMessageUsage({ inputTokens: 950 })
  expect([usage.isContextFilling(), usage.isContextCritical()]).toEqual([true, false])
  // A turn completed right after a reset has no message to count.
  usage.reset()
  usage.recordTurnComplete()
  expect(usage.getSessionUsage()).toMatchObject({ totalInputTokens: 0, messageCount: 0 })
})
