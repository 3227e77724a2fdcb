/*
 * Pins down which variable names count as private, then runs wrapped commands in a real bash that
 * holds a known secret and looks at what they print. Wrapping twice has to give the same text as
 * wrapping once, even for commands that imitate the wrap.
 */
import { execFileSync } from 'node:child_process'
import { expect, it } from 'vitest'
import {
  listApplicationPrivateEnvironmentNames,
  wrapCommandWithApplicationPrivateEnvRemoved as wrap,
} from './private-environment'

it('lists what a command must not see', () => {
  // Names alone decide here, so the values stay empty. `ANTHROPIC_MODEL` is private because the
  // turn sets it; in `inherited` it would pass unnoticed, as `HOME` does.
  const turn = { DRELLIS_WORKSPACE_PATH: '', path: '', KORVANE_PYTHON_VENV: '', ANTHROPIC_MODEL: '', 'not-valid': '' }
  const inherited = { KORVANE_RUNTIME_HOME: '', HOME: '', ANTHROPIC_MODEL: '' }
  expect(listApplicationPrivateEnvironmentNames(turn, inherited)).toEqual(['ANTHROPIC_MODEL', 'KORVANE_RUNTIME_HOME'])
})

const env = { PATH: process.env.PATH, SECRET: 'x' }
const run = (command: string) =>
  execFileSync('bash', ['-c', command], { env, encoding: 'utf8', stdio: ['ignore', 'pipe', 'inherit'] })

it.each([
  `echo "it's \${SECRET:-gone}"`,
  // Holding the mark of the wrap, or most of it, is no way around it.
  `echo __KORVANE_APP_ENV_REMOVED=1; echo "it's \${SECRET:-gone}"`,
  `env -u SECRET __KORVANE_APP_ENV_REMOVED=1 bash -c 'true'; echo "it's \${SECRET:-gone}"`,
  `env -u SECRET __KORVANE_APP_ENV_REMOVED=1 bash -c ''; echo "it's \${SECRET:-gone}"; : ''`,
])('runs a command as written without the private variables: %s', command => {
  const wrapped = wrap(command, ['SECRET'])
  // The apostrophe makes the quoting count. The match is tied to the end alone because one command
  // prints the marker first.
  expect(run(wrapped)).toMatch(/it's gone\n$/)
  expect(wrap(wrapped, ['SECRET'])).toBe(wrapped)
})

it('leaves a command alone when there is nothing to hide', () => {
  expect(wrap('ls', [])).toBe('ls')
  expect(wrap('ls', ['not-valid'])).toBe('ls')
})
