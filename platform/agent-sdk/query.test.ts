/*
 * Runs queries on a fake agent program in a process of its own, and checks what passes between the
 * two and how they end. `start` sends the program its steps as JSON in the prompt. `readAll`
 * drains the messages, and `heardBy` takes from the final result what the program has recorded.
 * Several tests look up real process ids with `ps`, to prove that nothing is left running.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, it, vi } from 'vitest'
import { z } from 'zod'
import { AbortError, createToolServer, query, tool } from './index'
import type { QueryOptions, SdkMessage } from './types'

const folder = mkdtempSync(join(tmpdir(), 'agent-sdk-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/**
 * `FAKE` is a marker: the program reports it back as `environment`, which shows whose environment
 * it was given.
 */
const launch = {
  pathToClaudeCodeExecutable: join(import.meta.dirname, 'testing/fake-program.mjs'),
  env: { PATH: process.env.PATH, FAKE: 'yes' },
}
/**
 * Options of a test replace those of `launch` whole. With `env: { FAKE: 'no' }` the program gets
 * no `PATH` either. The cast allows a test to set the program's path to `undefined`.
 */
const start = (steps: unknown[], options: Partial<QueryOptions> = {}) =>
  query({ prompt: JSON.stringify(steps), options: { ...launch, ...options } as QueryOptions })

async function readAll(messages: AsyncIterable<SdkMessage>): Promise<SdkMessage[]> {
  const all: SdkMessage[] = []
  for await (const message of messages) all.push(message)
  return all
}

/** What the fake program heard from its parent. */
async function heardBy(messages: AsyncIterable<SdkMessage>) {
  // The result has to be the very last message; a query that ends in any other way fails the test
  // here.
  const result = (await readAll(messages)).at(-1)
  if (result?.type !== 'result') throw new Error('no result')
  return result.structured_output as {
    execArgv: string[]
    environment: string
    answers: unknown[]
    interrupted: boolean
    options: Record<string, unknown>
  }
}

/** Ended processes that nobody has collected yet don't count. */
const isRunning = (pid: number): boolean =>
  /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout.trim())

describe('a query', () => {
  it('hands over its options, with tool lists in place of servers and without callbacks or environment', async () => {
    const heard = await heardBy(
      start([{ noise: 'stray output' }], {
        model: 'm',
        temperature: 0,
        mcpServers: {
          notes: createToolServer({
            name: 'n',
            tools: [tool('add', 'Adds', { text: z.string() }, () => ({ content: [] }))],
          }),
          web: { type: 'http', url: 'http://localhost/mcp' },
        },
        hooks: { PreToolUse: [{ callbacks: [async () => ({ continue: true })] }], SubagentStop: [] },
        canUseTool: async (_, updatedInput) => ({ behavior: 'allow', updatedInput }),
      }),
    )
    expect(heard.environment).toBe('yes')
    // `SubagentStop` has an empty list, so its name is not passed on. Callbacks arrive only as
    // names or switches, and `readableFiles` is false because none was given. The absent
    // `annotations` of the tool vanish in JSON.
    expect(heard.options).toEqual({
      model: 'm',
      temperature: 0,
      mcpServers: {
        notes: {
          type: 'sdk',
          name: 'n',
          tools: [
            {
              name: 'add',
              description: 'Adds',
              inputSchema: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
            },
          ],
        },
        web: { type: 'http', url: 'http://localhost/mcp' },
      },
      hooks: ['PreToolUse'],
      canUseTool: true,
      readableFiles: false,
    })
  })

  it('answers hooks, permission questions and tool calls side by side', async () => {
    const preToolUse = (id: string, tool_input: object) => ({
      ask: {
        kind: 'hook',
        ask: { hook_event_name: 'PreToolUse', tool_name: 'Bash', tool_use_id: id, tool_input },
      },
    })
    const { answers } = await heardBy(
      start(
        [
          preToolUse('rewritten', { command: 'a' }),
          preToolUse('refused', { command: 'refused' }),
          preToolUse('thrown', { command: 'thrown' }),
          { ask: { kind: 'permission', ask: { toolName: 'Bash', input: {} } } },
          { ask: { kind: 'tool', ask: { server: 'notes', tool: 'add', input: { text: 'x' } } } },
          { ask: { kind: 'tool', ask: { server: 'gone', tool: 'add', input: {} } } },
          { ask: { kind: 'readable', ask: { paths: ['/a', '/b/.env'] } } },
        ],
        {
          hooks: {
            PreToolUse: [
              {
                callbacks: [
                  async input => {
                    // The input is a union over the events, and only this one is sure to have
                    // `tool_input`.
                    if (input.hook_event_name !== 'PreToolUse') return { continue: true }
                    const command = String(input.tool_input.command)
                    if (command === 'thrown') throw new Error('check failed')
                    if (command === 'refused') return { continue: false, decision: 'block', reason: 'not allowed' }
                    const updatedInput = { command: `${command}b` }
                    return { continue: true, hookSpecificOutput: { hookEventName: 'PreToolUse', updatedInput } }
                  },
                ],
              },
              {
                callbacks: [
                  async input => ({
                    continue: true,
                    hookSpecificOutput: { hookEventName: 'PreToolUse', additionalContext: JSON.stringify(input) },
                  }),
                ],
              },
            ],
          },
          canUseTool: async () => {
            throw new Error('nobody there')
          },
          mcpServers: {
            notes: createToolServer({
              name: 'notes',
              tools: [tool('add', '', { text: z.string() }, ({ text }) => ({ content: [{ type: 'text', text }] }))],
            }),
          },
          readableFiles: async paths => paths.filter(path => !path.endsWith('.env')),
        },
      ),
    )
    // The answers stand in the order of the questions. For the first, one callback turns `a` into
    // `ab`, and the next, from another group, puts the input it sees into the context, which
    // therefore holds `ab`. The refused and the thrown command have no context, as that second
    // callback never ran for them.
    expect(answers).toEqual([
      {
        continue: true,
        hookSpecificOutput: {
          hookEventName: 'PreToolUse',
          updatedInput: { command: 'ab' },
          additionalContext: expect.stringContaining('"tool_input":{"command":"ab"}'),
        },
      },
      { continue: false, decision: 'block', reason: 'not allowed' },
      { continue: false, decision: 'block', reason: 'check failed' },
      { behavior: 'deny', message: 'nobody there' },
      { content: [{ type: 'text', text: 'x' }] },
      { failure: 'No such tool server: gone' },
      ['/a'],
    ])
  })

  it('tells the state of the tool servers, also to callers that read no message, and can be interrupted', async () => {
    const running = start([{ untilInterrupted: true }])
    expect(await running.mcpStatus()).toEqual([{ name: 'files', status: 'connected' }])
    await running.interrupt()
    expect((await heardBy(running)).interrupted).toBe(true)
    // The program is gone once its messages are read to the end, so a late question must fail and
    // not wait for ever.
    await expect(running.mcpStatus()).rejects.toThrow('has ended')
  })

  it.runIf(process.platform !== 'win32')(
    'takes the program and its commands along when it is aborted or left',
    async () => {
      // This shell ignores the polite signal.
      const steps = [{ shell: 'trap "" TERM; echo ready; while :; do sleep 1; done' }, { forever: true }]
      for (const end of ['abort', 'leave']) {
        const abortController = new AbortController()
        const running = start(steps, { abortController })
        let pids: number[] = []
        // Runs on its own, so that the `abort` round can catch the error and the `leave` round can
        // await a quiet end.
        const reading = (async () => {
          for await (const message of running) {
            // The fake program lists process ids where a real one names its tools.
            if (message.type === 'system' && message.subtype === 'init') pids = message.tools.map(Number)
            // Returning from `for await` calls the `return` of the query, which is all that a
            // reader does to leave it.
            if (end === 'leave') return
            // Aborts only after a message has come, when the processes are sure to exist.
            abortController.abort('user_stop')
          }
        })()
        if (end === 'abort') {
          // Were there no rejection, `error` would be undefined and the next check would fail.
          const error = await reading.catch(error => error)
          expect(error).toBeInstanceOf(AbortError)
          expect(error).toMatchObject({ name: 'AbortError', cause: 'user_stop' })
        } else await reading
        // An empty list would pass the wait below without proving anything.
        expect(pids).toHaveLength(2)
        await vi.waitFor(() => expect(pids.filter(isRunning)).toEqual([]))
      }
    },
  )

  it('fails and leaves nothing running when the launcher is killed, and starts the next query', async () => {
    const running = start([{ shell: 'echo ready; exec sleep 600' }, { forever: true }])
    // A single `next` leaves the query open, where a `for await` that is left would end it.
    const { value } = await running.next()
    const pids = value?.type === 'system' && value.subtype === 'init' ? value.tools.map(Number) : expect.fail()
    // The launcher started the program, so it is the parent of that process. `Number` ignores the
    // blanks and the line break that `ps` prints.
    const launcher = Number(spawnSync('ps', ['-o', 'ppid=', '-p', String(pids[0])]).stdout)
    // Guards the kill below: empty output would give 0, which signals our own process group, and 1
    // is the system's first process, which adopts orphans.
    expect(launcher).toBeGreaterThan(1)
    process.kill(launcher, 'SIGKILL')
    await expect(readAll(running)).rejects.toThrow('the launcher has ended')
    await vi.waitFor(() => expect(pids.filter(isRunning)).toEqual([]))
    // The ended launcher is replaced when the next child is started.
    expect((await heardBy(start([]))).environment).toBe('yes')
  })

  it('does not start when it was aborted before', async () => {
    const abortController = new AbortController()
    abortController.abort()
    // A program started in spite of the abort would get a step that never ends.
    await expect(readAll(start([{ forever: true }], { abortController }))).rejects.toThrow(AbortError)
  })

  it('fails with the exit code, after the messages and all error output', async () => {
    let output = ''
    // More than a pipe usually holds, so the text comes in several chunks, and the last of them
    // can arrive late.
    const long = 'x'.repeat(200_000)
    const running = start(
      [{ message: { type: 'system', subtype: 'compact_boundary' } }, { stderr: long }, { exit: 3 }],
      {
        stderr: chunk => {
          output += chunk
        },
      },
    )
    // The exit must not overtake a message that was sent before it.
    expect((await running.next()).value).toMatchObject({ subtype: 'compact_boundary' })
    await expect(running.next()).rejects.toThrow('Agent program process exited with code 3')
    expect(output).toHaveLength(long.length)
    // The error is thrown once; after that the generator is finished.
    expect(await running.next()).toEqual({ done: true, value: undefined })
  })

  it('reads the last words of a program that has ended, however long something holds the event loop', async () => {
    const result = { type: 'result', subtype: 'success', is_error: false, result: 'Here.' }
    const running = start([{ deltas: 100, pace: 2 }, { message: result }, { exit: 0 }])
    // Each round blocks the event loop for 60 ms and the next is due almost at once, so little
    // time is left for reading.
    const busy = setInterval(() => {
      for (const start = performance.now(); performance.now() - start < 60; );
    }, 0)
    // Cleared also on failure, or the blocking would go on through the tests that follow.
    const messages = await readAll(running).finally(() => clearInterval(busy))
    // 100 deltas and the result.
    expect(messages).toHaveLength(101)
    expect(messages.at(-1)).toMatchObject({ result: 'Here.' })
  })

  it('fails when the program ends without a result, however well', async () => {
    await expect(readAll(start([{ exit: 0 }]))).rejects.toThrow('exited with code 0')
  })

  it.each([
    ['a missing runtime', { executable: join(folder, 'gone/node') }],
    ['a missing program', { pathToClaudeCodeExecutable: join(folder, 'gone/program') }],
    ['no program', { pathToClaudeCodeExecutable: undefined }],
  ])('says that the program could not be started with %s', async (_, options) => {
    const error = await readAll(start([], options)).catch(error => error)
    // 127 is what shells answer for a command they can't find. The text after it is the system's
    // own error, and `isMissing` spares callers from parsing it.
    expect(error.message).toMatch(/^Agent program process exited with code 127: spawn.* ENOENT/)
    expect(error).toMatchObject({ isMissing: true })
  })

  it('starts a script meant for "bun" under Node, with what it loads first', async () => {
    const preload = join(folder, 'first.mjs')
    // Overwrites the `no` from `env` inside the program's process. Reading `preloaded` back proves
    // that this module ran before the program looked.
    writeFileSync(preload, 'process.env.FAKE = "preloaded"')
    const heard = await heardBy(
      start([], {
        executable: 'bun',
        executableArgs: ['--env-file=/dev/null', '--preload', preload],
        env: { FAKE: 'no' },
      }),
    )
    expect(heard.environment).toBe('preloaded')
  })

  it('lets the event loop go on while a reader works off thousands of waiting messages', async () => {
    const running = start([{ deltas: 10_000 }])
    await running.next()
    // The rejection shows that the program has ended, so the loop below works off messages that
    // have piled up.
    await vi.waitFor(() => expect(running.mcpStatus()).rejects.toThrow('has ended'))
    // The message taken by `next` above counts too.
    let count = 1
    let countAtLastLook = 0
    let mostInARow = 0
    // Runs only when the event loop gets a turn, so the difference is the number of messages read
    // since the turn before.
    const look = () => {
      mostInARow = Math.max(mostInARow, count - countAtLastLook)
      countAtLastLook = count
    }
    const timer = setInterval(look, 1)
    for await (const _ of running) {
      count++
      // What a reader does with a message.
      for (const start = performance.now(); performance.now() - start < 0.02; );
    }
    clearInterval(timer)
    // Counts the stretch after the last tick. Without it a reader that never let the timer run
    // would leave `mostInARow` at 0 and pass; with it the value would be 10,001.
    look()
    // 10,000 deltas and the result.
    expect(count).toBe(10_001)
    // At 0.02 ms or more for each message, 2,000 in a row would hold the event loop for at least
    // 40 ms.
    expect(mostInARow).toBeLessThan(2_000)
  })
})
