/*
 * Checks the two reasons that keep the program from starting. The damaged file goes through a
 * whole test program, to show that the request ends with a result while the model gets no request.
 * The refusal of root is checked on the function alone, with the root flag passed in.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { ProgramOptions } from '../agent-sdk/protocol'
import { findStartProblem } from './start-problem'
import { startTestProgram } from './testing/test-program'

it('ends at once and says why when its configuration file is damaged', async () => {
  const program = await startTestProgram()
  writeFileSync(join(program.folder, '.claude.json'), '{"hasCompletedOnb')
  const { result } = await program.ask('Hi.')
  expect(result).toMatchObject({ is_error: true, failure: { code: 'damaged_configuration' } })
  expect(program.model.requests).toEqual([])
  await program.close()
})

it('refuses to skip every question as root only', () => {
  const options = { permissionMode: 'bypassPermissions', allowDangerouslySkipPermissions: true } as ProgramOptions
  // A configuration file that can't be read doesn't count as damaged, so the permission options
  // and the flag decide.
  const env = { CLAUDE_CONFIG_DIR: '/missing' }
  expect(findStartProblem(options, env, true)).toBe('root_refused')
  expect(findStartProblem(options, env, false)).toBeUndefined()
  expect(findStartProblem({ ...options, allowDangerouslySkipPermissions: false }, env, true)).toBeUndefined()
})
