/*
 * Checks the two validators against real servers rather than mocks. The local tests start child
 * processes and compare the result, including the text made for each way of failing to start. The
 * remote tests go through the real agent program to an HTTP server on loopback, which is started
 * anew for each test and changed through its record. Both groups use one configuration folder,
 * which is given back after the last test.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { agentProgramPath } from '../../../platform/agent-program/testing/agent-program-path'
import { resetClaudeConfigCheck } from '../../config/agent-program/program-config-file'
import { setPathToClaudeCodeExecutable } from '../../config/agent-program/program-settings'
import { openConfiguration } from '../../config/testing'
import { validateMcpConnection, validateStdioMcpConnection } from './mcp-validation'
import { startRemoteServer } from './testing/remote-server'

const { folder, close } = openConfiguration()
afterAll(() => close())

describe('a local server', () => {
  // Runs a script in the Node binary that runs the tests, so these cases don't depend on what is
  // on the path.
  const node = (script: string) => ({ command: process.execPath, args: ['-e', script] })

  it('is started, asked for its tools and ended', async () => {
    // With "stay" the server goes on after its input has ended, so closing the input alone would
    // not make the last expectation hold.
    const pidFile = join(folder, 'pid')
    const args = [join(import.meta.dirname, 'testing/local-server.mjs'), pidFile, 'stay']
    // Name and version are the command and its arguments, not the "local" and "1.0.0" that the
    // server tells of itself.
    expect(await validateStdioMcpConnection({ command: process.execPath, args })).toEqual({
      success: true,
      tools: ['read__environment'],
      serverInfo: { name: process.execPath, version: args.join(' ') },
    })
    // The server writes its process id with a line break, hence the trim. Its entry under /proc
    // must be gone as soon as the validator has answered.
    expect(existsSync(`/proc/${readFileSync(pidFile, 'utf8').trim()}`)).toBe(false)
  })

  it.each([
    {
      server: { command: 'no-such-server' },
      error: 'Command not found: "no-such-server". Install the required dependency and try again.',
    },
    { server: { command: '/etc/passwd' }, error: 'Permission denied running "/etc/passwd". Check file permissions.' },
    { server: node('console.error("bad port\\nmore"); process.exit(2)'), error: 'Process error: bad port' },
    { server: node('process.exit(3)'), error: 'Process exited with code 3' },
    {
      server: { ...node('setInterval(() => {}, 1000)'), timeout: 300 },
      error: 'Server startup timeout. The process may be hanging or waiting for input.',
    },
  ])('that does not work is explained: $error', async ({ server, error }) => {
    expect(await validateStdioMcpConnection(server)).toEqual({ success: false, errorType: 'failed', error })
  })
})

describe('a remote server', () => {
  let remote: Awaited<ReturnType<typeof startRemoteServer>>
  // Reads `remote` when called, because each test gets another server on another port.
  const validate = () =>
    validateMcpConnection({ mcpUrl: `${remote.url}//`, mcpAccessToken: 't1', claudeApiKey: 'key', model: 'm' })

  beforeAll(async () => {
    vi.stubEnv('KORVANE_CLAUDE_HOME', folder)
    resetClaudeConfigCheck()
    setPathToClaudeCodeExecutable(await agentProgramPath())
  })
  afterAll(() => {
    setPathToClaudeCodeExecutable(undefined)
    vi.unstubAllEnvs()
  })
  beforeEach(async () => {
    // A new server for each test keeps a changed status or tool list from reaching the next one.
    remote = await startRemoteServer()
  })
  afterEach(() => remote.stop())

  it('is reached through the agent program', async () => {
    expect(await validate()).toEqual({
      success: true,
      serverInfo: { name: 'remote', version: '2.1.0' },
      tools: ['find'],
    })
    expect(remote.lastHeaders.authorization).toBe('Bearer t1')
  })

  it('takes tools whose properties the model gets under other names', async () => {
    // Names with spaces are ones that the model gets in another form. Two tools share them, and
    // both must still be listed.
    const inputSchema = { type: 'object' as const, properties: { 'a b': {}, 'c d': {} } }
    remote.tools = [
      { name: 'one', inputSchema },
      { name: 'two', inputSchema },
    ]
    expect(await validate()).toMatchObject({ success: true, tools: ['one', 'two'] })
  })

  it('tells that it wants a sign-in', async () => {
    remote.status = 401
    expect(await validate()).toEqual({
      success: false,
      errorType: 'needs-auth',
      error: 'Authentication expired or was revoked.',
    })
  })

  it('is not blamed for an agent program that does not start', async () => {
    // This program ends at once without an answer, so the query fails before any server is judged.
    // The path stays set until the group ends, which is why this test comes last.
    setPathToClaudeCodeExecutable('/bin/false')
    expect(await validate()).toMatchObject({ success: false, errorType: 'unknown', typedError: expect.anything() })
  })
})
