/*
 * Reports the state and output of background work by its id, and can wait for its end. A subagent
 * is found among the jobs in memory and awaited through its promise; any other id is looked up
 * through the configuration folder, again and again while waiting. Both ways share one deadline.
 */
import { readFile } from 'node:fs/promises'
import { z } from 'zod'
import { BackgroundShells } from '../background-shells'
import { defineTool } from './define-tool'
import type { BackgroundJob, ToolContext } from './tool-types'

const DEFAULT_WAIT_MS = 30_000
const LONGEST_WAIT_MS = 10 * 60_000
const LOOK_AGAIN_MS = 250

export const taskOutputTool = defineTool({
  name: 'TaskOutput',
  description: `Shows how a background command or subagent is doing and what it has written so far.

- \`task_id\` is the shell_id of a background command or the agentId of a background subagent.
- Answers at once. With \`block\` it waits for the end, at most \`timeout\` milliseconds; use this only when you can't go on without the result.`,
  input: z.object({
    task_id: z.string().describe('The shell_id or agentId'),
    block: z.boolean().optional().describe('Wait until it has ended'),
    timeout: z
      .number()
      .positive()
      .max(LONGEST_WAIT_MS)
      .optional()
      .describe(`How many milliseconds to wait with \`block\`; ${DEFAULT_WAIT_MS} when left out`),
  }),
  isReadOnly: true,
  async run({ task_id, block, timeout }, context) {
    // Without `block` the deadline is now, so the loop below makes no round; `timeout` then has no
    // effect.
    const deadline = Date.now() + (block ? (timeout ?? DEFAULT_WAIT_MS) : 0)
    const job = context.background.find(task_id)
    // A job of kind `shell` goes on below too, where its output and exit code are found.
    if (job?.kind === 'subagent') return { content: await describeSubagent(job, deadline, context.signal) }

    const shells = new BackgroundShells(context.configFolder)
    let shell = await shells.find(task_id)
    while (shell?.isRunning && Date.now() < deadline && !context.signal.aborted) {
      // A shell of an earlier query is no child of this program and cannot be waited for.
      await pause(LOOK_AGAIN_MS, context.signal)
      shell = await shells.find(task_id)
    }
    // Stands after the loop because the last look may find nothing as well.
    if (!shell) throw new Error(`There is no background task with the id ${task_id}.`)
    const state = shell.isRunning
      ? 'running'
      : shell.exitCode === undefined
        ? 'ended from outside'
        : `ended with exit code ${shell.exitCode}`
    return { content: `Status: ${state}\n${shell.output || '(It has written nothing.)'}` }
  },
})

async function describeSubagent(job: BackgroundJob, deadline: number, signal: ToolContext['signal']): Promise<string> {
  // `pause` gives undefined, so an empty `end` means that time ran out or the query ended first.
  // Even with a wait of 0, a job that has already ended wins, since settled promises come before
  // timers.
  const end = await Promise.race([job.ended, pause(Math.max(0, deadline - Date.now()), signal)])
  if (!end) return 'Status: running\nIts answer comes when it has ended.'
  // A missing, unreadable or empty output file falls back to the summary.
  const answer = job.outputFile && (await readFile(job.outputFile, 'utf8').catch(() => ''))
  return `Status: ${end.status}\n${answer || end.summary || ''}`
}

/**
 * Resolves on abort instead of rejecting, so the caller can still report a state. The listener is
 * removed each time, or the repeated short waits would pile them up on the signal.
 */
function pause(milliseconds: number, signal: ToolContext['signal']): Promise<undefined> {
  return new Promise(resolve => {
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', end)
      resolve(undefined)
    }
    const timer = setTimeout(end, milliseconds)
    signal.addEventListener('abort', end, { once: true })
  })
}
