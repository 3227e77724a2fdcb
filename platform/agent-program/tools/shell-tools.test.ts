/*
 * Runs the shell tools with real processes in a fresh working folder. The foreground cases check
 * what the model reads back, and what time-outs, an aborted query and the sandbox do to a command.
 * The background cases run with and without the sandbox; they take the shell id out of Bash's
 * answer and hand it to TaskOutput and KillShell. Processes and notices may end or arrive a little
 * after an answer, so several checks poll with `vi.waitFor`.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { BackgroundWork } from '../background-work'
import { ToolTestBed } from '../testing/tool-context'
import { bashTool } from './bash'
import { killShellTool } from './kill-shell'
import { taskOutputTool } from './task-output'

let bed: ToolTestBed
beforeEach(() => {
  bed = new ToolTestBed()
})
afterEach(() => bed.dispose())

/**
 * A function, because `bed` is a new one in each test and has no folder yet when the suite is
 * defined.
 */
const sandbox = () => ({
  enabled: true,
  failIfUnavailable: false,
  allowUnsandboxedCommands: false,
  autoAllowBashIfSandboxed: true,
  filesystem: { allowWrite: [bed.cwd], denyWrite: [], denyRead: [], allowRead: [] },
})

/**
 * Needs Linux's `/proc`. A process in state Z has ended and only waits to be collected by its
 * parent, so it counts as dead, like one without an entry.
 */
const isAlive = (pid: number) => {
  try {
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ')
  } catch {
    return false
  }
}

describe('Bash', () => {
  // The `printf` case overwrites one line twice with "\r": of 10%, 50% and 100% only the last
  // remains, and the color codes disappear.
  it.each([
    ['pwd; echo oops >&2', cwd => `${cwd}\noops`],
    ['exit 3', () => '[failed] Exit code 3'],
    ['echo no; false', () => '[failed] Exit code 1\nno'],
    ['true', () => '(The command ended well and wrote nothing.)'],
    [`printf '10%%\\r50%%\\r100%%\\n\\033[31mred\\033[0m\\r\\n'`, () => '100%\nred'],
  ] as [string, (cwd: string) => string][])('%s', async (command, answer) => {
    expect(await bed.run(bashTool, { command })).toBe(answer(bed.cwd))
  })

  it('shows the beginning and the end of a long output, without broken letters', async () => {
    const text = await bed.run(bashTool, {
      command: 'echo start; for i in $(seq 30000); do printf 你好; done; echo end',
    })
    // The output has 60,000 letters of three bytes each, so a cut by bytes can fall inside a
    // letter. Half a pair may remain at the gap, but no half letter.
    expect(text).toMatch(/^start\n(你好)+你?\n\n\[… \d+ bytes left out …\]\n\n好?(你好)+end$/)
    expect(text.length).toBeLessThan(31_000)
  })

  it('stops a command at its time-out, with what it started, and keeps its output', async () => {
    // The subshell ignores TERM and its `sleep` inherits that, so TERM alone would not end them.
    // `$BASHPID` is the subshell's own id, where `$$` would give that of the outer shell.
    const command = 'echo begun; (trap "" TERM; echo $BASHPID > pid; sleep 600; sleep 600) & wait'
    expect(await bed.run(bashTool, { command, timeout: 2_500 })).toMatch(
      /^\[failed\] The command was stopped after 2.5 s.*\nbegun/s,
    )
    const pid = Number(readFileSync(join(bed.cwd, 'pid'), 'utf8'))
    await vi.waitFor(() => expect(isAlive(pid)).toBe(false))
  })

  it('ends when the query does', async () => {
    const abort = new AbortController()
    const running = bashTool.run({ command: 'touch begun; sleep 600' }, { ...bed.context, signal: abort.signal })
    // Without this wait the abort could come before the command has started.
    await vi.waitFor(() => expect(existsSync(join(bed.cwd, 'begun'))).toBe(true))
    abort.abort()
    expect(await running).toMatchObject({ isError: true })
  })

  it('runs in the sandbox, with a writable folder for temporary files', async () => {
    const room = { folder: join(bed.root, 'room'), keeps: [bed.root] }
    mkdirSync(join(room.folder, 'tmp'), { recursive: true })
    mkdirSync(join(room.folder, 'var-tmp'))
    bed.context.options.sandbox = { ...sandbox(), room }
    const command = `echo a > a; cat <<< b > "$(mktemp)" && echo temporary; touch ${bed.root}/outside`
    // The call asks to leave the sandbox, but `allowUnsandboxedCommands` is false, so `touch`
    // outside the working folder must still fail.
    expect(await bed.run(bashTool, { command, dangerouslyDisableSandbox: true })).toMatch(
      /temporary\n.*Read-only file system/,
    )
    expect(existsSync(join(bed.cwd, 'a'))).toBe(true)
  })
})

describe.each([false, true])('a background shell, sandbox %s', sandboxed => {
  const start = async (command: string) => {
    if (sandboxed) bed.context.options.sandbox = sandbox()
    const answer = await bed.run(bashTool, { command, run_in_background: true })
    const id = /shell_id: ([\w-]+)/.exec(answer)?.[1]
    // The whole answer becomes the error, so a failed start shows its reason.
    if (!id) throw new Error(answer)
    return id
  }
  /** What a later query sees: nothing of it is known in memory. */
  const later = () => Object.assign(bed.context, { background: new BackgroundWork(() => {}) })

  it('tells its output and its end', async () => {
    const id = await start('echo one; exit 4')
    // `block` comes as a string here, though the schema names a boolean; the expected end shows
    // that it has to count as true.
    const answer = await bed.run(taskOutputTool, { task_id: id, block: 'true' })
    expect(answer).toBe('Status: ended with exit code 4\none')
    await vi.waitFor(() => expect(bed.ends).toMatchObject([{ id, status: 'failed' }]))
  })

  it('can be what a command in the foreground has left running', async () => {
    if (sandboxed) bed.context.options.sandbox = sandbox()
    // A command that leaves nothing running must answer without any shell id.
    expect(await bed.run(bashTool, { command: 'echo done' })).toBe('done')
    const answer = await bed.run(bashTool, { command: 'sleep 600 & echo started' })
    const shell_id = /^started\n.*shell_id: (\S+)/s.exec(answer)?.[1] ?? expect.fail(answer)
    later()
    expect(await bed.run(taskOutputTool, { task_id: shell_id })).toBe('Status: running\nstarted')
    expect(await bed.run(killShellTool, { shell_id })).toContain(`Ended ${shell_id}`)
    expect(await bed.run(taskOutputTool, { task_id: shell_id })).toMatch(/^Status: ended/)
  })

  it('is found and ended by a later query, with its children', async () => {
    // The ":" keeps `sh` from replacing itself with `sleep`, so there is a grandchild to end as
    // well.
    const id = await start("echo ready; sh -c 'sleep 600; :'; echo never")
    later()
    await vi.waitFor(async () => {
      expect(await bed.run(taskOutputTool, { task_id: id })).toBe('Status: running\nready')
    })
    expect(await bed.run(killShellTool, { shell_id: id })).toContain(`Ended ${id}`)
    // The output must stop at "ready": "never" would mean that the outer shell outlived its child
    // and went on.
    expect(await bed.run(taskOutputTool, { task_id: id })).toMatch(/^Status: ended.*\nready$/)
    expect(await bed.run(killShellTool, { shell_id: id })).toContain('already ended')
  })
})
