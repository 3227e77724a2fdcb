import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { ProgramOptions } from '../agent-sdk/protocol'
import { permissionProblem } from './start-problem'
import { startTestProgram } from './testing/test-program'

it('ends at once and says why when its configuration file is damaged', async () => {
  const program = await startTestProgram()
  writeFileSync(join(program.folder, '.claude.json'), '{"hasCompletedOnb')
  let output = ''
  const stderr = (chunk: string) => {
    output += chunk
  }
  await expect(program.ask('Hi.', { stderr })).rejects.toThrow('process exited with code 1')
  expect(output).toMatch(/^claude\.json .*configuration file.*\n$/)
  await program.close()
})

it('refuses to skip every question as root only', () => {
  const options = { permissionMode: 'bypassPermissions', allowDangerouslySkipPermissions: true } as ProgramOptions
  expect(permissionProblem(options, true)).toContain(
    '--dangerously-skip-permissions cannot be used with root/sudo privileges',
  )
  expect(permissionProblem(options, false)).toBeUndefined()
  expect(permissionProblem({ ...options, allowDangerouslySkipPermissions: false }, true)).toBeUndefined()
})
