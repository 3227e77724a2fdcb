/*
 * Starts the agent program as a child process, lets the model's Bash call run a long command, then
 * closes the program's input and expects both the program and the command to end. The command
 * writes its process id to a file in the test folder, which is how the test follows it from
 * outside.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { writeFrame } from '../agent-sdk/protocol'
import { agentInterceptorPath, agentProgramPath } from './testing/agent-program-path'
import { startTestProgram } from './testing/test-program'

const isRunning = (pid: number): boolean => {
  try {
    // A killed process that nobody has reaped yet still has a status file, with state Z, and
    // counts as ended.
    return !/^State:\s*Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'))
  } catch {
    return false
  }
}

it.runIf(process.platform === 'linux')('takes its commands along when the application is gone', async () => {
  const call = { name: 'Bash', input: { command: 'echo $$ > pid; sleep 600; true', description: 'Waits' } }
  const program = await startTestProgram({ tools: [call] })
  const args = ['--import', await agentInterceptorPath(), await agentProgramPath()]
  const child = spawn(process.execPath, args, {
    cwd: program.folder,
    env: program.env,
    stdio: ['pipe', 'ignore', 'inherit'],
  })
  const options = { model: 'm', tools: ['Bash'], allowedTools: ['Bash'], mcpServers: {}, hooks: [] }
  await writeFrame(child.stdin, { type: 'start', options: { ...options, canUseTool: false, readableFiles: false } })
  const message = { role: 'user' as const, content: 'Wait.' }
  await writeFrame(child.stdin, {
    type: 'user',
    message: { type: 'user', message, parent_tool_use_id: null, session_id: '' },
  })
  // Retries while the file is missing or still empty: an empty one gives 0, and `/proc/0` doesn't
  // exist.
  const pid = await vi.waitFor(() => {
    const found = Number(readFileSync(join(program.folder, 'pid'), 'utf8'))
    expect(isRunning(found)).toBe(true)
    return found
  })
  // No result has come yet, so the end of input makes the program abort the query, and still leave
  // with 0.
  child.stdin.end()
  const [exitCode] = await once(child, 'exit')
  expect(exitCode).toBe(0)
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false))
  await program.close()
})
