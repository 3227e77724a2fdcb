/*
 * Runs the commands of the Bash tool, to their end or in the background. In the foreground the
 * shell writes into a file in a temporary folder, while a timer, a size check and the abort signal
 * may each stop its processes. When the shell has ended, the answer is made from that file, and
 * processes that the command left running are adopted as a background job. The folder is removed
 * at the end of the call, or when the program exits before that.
 */
import { closeSync, mkdtempSync, openSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { z } from 'zod'
import { BackgroundShells, leftBy, newShellId, shellMark } from '../background-shells'
import { readCommandOutput } from '../command-output'
import { stopProcessTree } from '../process-tree'
import { startShell } from '../shell-process'
import { defineTool } from './define-tool'
import type { BackgroundJob, ToolContext, ToolOutcome } from './tool-types'

/**
 * The tool's description states this and the longest timeout in words, as two and ten minutes, so
 * a change here needs one there, too.
 */
const DEFAULT_TIMEOUT_MS = 2 * 60_000
const LONGEST_TIMEOUT_MS = 10 * 60_000
/** A command that writes without end would fill the disk. */
const MOST_OUTPUT_BYTES = 512 * 1024 * 1024
const OUTPUT_CHECK_MS = 250

const input = z.object({
  command: z.string().describe('The command line, as Bash reads it'),
  description: z.string().optional().describe('What the command does, in five to ten words, for the user'),
  timeout: z
    .number()
    .positive()
    .max(LONGEST_TIMEOUT_MS)
    .optional()
    .describe(`Milliseconds after which the command is stopped; ${DEFAULT_TIMEOUT_MS} when left out`),
  run_in_background: z
    .boolean()
    .optional()
    .describe('Answer at once and let the command go on, for servers, watchers and long builds'),
  dangerouslyDisableSandbox: z
    .boolean()
    .optional()
    .describe('Run outside the sandbox. Has no effect unless the user has allowed this'),
})

export const bashTool = defineTool({
  name: 'Bash',
  description: `Runs a shell command and returns what it writes, errors included.

- Every call is a new shell that starts in the working folder: \`cd\` and variables don't last. Join steps that belong together with \`&&\`, or use absolute paths.
- Put paths with blanks in double quotes.
- Use no \`$(…)\`, no backticks and no variables in paths: with default file access they are refused. Put such work into a script file and run that.
- There is no terminal and no input: give commands their non-interactive options (\`--yes\`, \`git --no-pager\`, \`git commit -m\`), and never start an editor.
- A command is stopped after two minutes unless \`timeout\` says otherwise (at most ten minutes). Start servers, watchers and long jobs with \`run_in_background\`, never with \`&\`; read their output with TaskOutput and end them with KillShell.
- Of a long output only the beginning and the end come back. Narrow it down in the command (\`| tail\`, \`--quiet\`).
- For files there are better tools: Read in place of \`cat\`, Grep in place of \`grep\`, Glob in place of \`find\`, Edit and Write in place of \`sed\` and \`echo >\`.
- Commands may run in a sandbox that lets them write only to the working folder and to \`$TMPDIR\` and \`/tmp\`, which are empty when a turn begins, gone when it ends, and never seen by the user. "Read-only file system" or "Permission denied" then comes from the sandbox, not from the file.`,
  input,
  isReadOnly: false,
  run: (call, context) => (call.run_in_background ? runInBackground(call, context) : runToItsEnd(call, context)),
})

async function runInBackground(call: z.output<typeof input>, context: ToolContext): Promise<ToolOutcome> {
  const shells = new BackgroundShells(context.configFolder)
  const job = await shells.start(call.command, call.dangerouslyDisableSandbox, context)
  // Comes after the start has succeeded: if that throws, no job is registered.
  context.background.add(job)
  return { content: `The command is running in the background.\n${howToReach(job)}` }
}

const howToReach = ({ id }: BackgroundJob): string =>
  `shell_id: ${id}\nRead its output with TaskOutput (task_id is the shell_id), end it with KillShell.`

async function runToItsEnd(call: z.output<typeof input>, context: ToolContext): Promise<ToolOutcome> {
  // Before anything is created, so that a call already interrupted leaves neither a folder nor a
  // process.
  context.signal.throwIfAborted()
  const folder = mkdtempSync(join(tmpdir(), `korvane-output-korvane${process.pid}-`))
  // Synchronous, because a handler of the exit event can't wait for a promise.
  const removeOutput = () => rmSync(folder, { recursive: true, force: true })
  // A stop ends the program without coming back here.
  process.once('exit', removeOutput)
  const file = join(folder, 'output')
  // Appending lets several processes write into one file without overwriting each other. The x
  // makes opening fail if the file exists, and the mode keeps other users out.
  const output = openSync(file, 'ax', 0o600)
  const timeout = call.timeout ?? DEFAULT_TIMEOUT_MS
  const id = newShellId()
  // Puts the mark for this id into the command's environment. The same id is used later to stop or
  // adopt what the command has started.
  const surroundings = { ...context, env: { ...context.env, ...shellMark(id) } }
  // Both the flag that a stop has begun and the headline of the answer.
  let stopped: string | undefined
  try {
    const { dangerouslyDisableSandbox } = call
    const shellArguments = ['-c', call.command]
    const shell = await startShell({ shellArguments, dangerouslyDisableSandbox, output, ownGroup: false }, surroundings)
    const stop = (reason: string) => {
      // The first reason stays. If the timeout strikes and the user interrupts a moment later, the
      // answer still speaks of the timeout, and the processes are stopped once.
      if (stopped) return
      stopped = reason
      // Not awaited: the method goes on when shell.ended settles.
      void stopProcessTree(shell.pid, leftBy(id))
    }
    const onAbort = () => stop('The command was interrupted.')
    const timer = setTimeout(() => {
      stop(
        `The command was stopped after ${timeout / 1000} s. ` +
          'Give it a longer timeout, or start it with run_in_background.',
      )
    }, timeout)
    const watch = setInterval(() => {
      // Looked at four times a second, so the file can grow somewhat beyond the limit before the
      // stop.
      if (statSync(file).size > MOST_OUTPUT_BYTES) stop('The command was stopped: it wrote too much output.')
    }, OUTPUT_CHECK_MS)
    context.signal.addEventListener('abort', onAbort, { once: true })
    // The signal may have been aborted while the shell was starting. A listener added after that
    // is no longer called, so the command would run on.
    if (context.signal.aborted) onAbort()
    const exitCode = await shell.ended
    clearTimeout(timer)
    clearInterval(watch)
    context.signal.removeEventListener('abort', onAbort)

    // Has to happen before the finally block removes the folder.
    const text = await readCommandOutput(file)
    // A stop explains the end better than an exit code would. What the command has left isn't
    // adopted in this case.
    if (stopped) return { content: joined(stopped, text), isError: true }
    const shells = new BackgroundShells(context.configFolder)
    // Gets the path of the output while the file still exists, hence the await before the cleanup.
    const left = await shells.adopt(id, call.command, file, context)
    if (left) context.background.add(left)
    const note = left ? `\n\n[What it started is still running in the background.]\n${howToReach(left)}` : ''
    // The note is added to failures, too: a command can start a server and then end with code 1,
    // and the model needs the id to end that server.
    if (exitCode !== 0) return { content: joined(`Exit code ${exitCode}`, text) + note, isError: true }
    return { content: (text || '(The command ended well and wrote nothing.)') + note }
  } finally {
    closeSync(output)
    removeOutput()
    // Otherwise each finished command would leave a listener on the process.
    process.off('exit', removeOutput)
  }
}

/**
 * Avoids a dangling line break when the command wrote nothing.
 */
function joined(headline: string, output: string): string {
  return output ? `${headline}\n${output}` : headline
}
