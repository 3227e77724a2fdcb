/*
 * Runs the `Task` and `TaskOutput` tools on a test bed whose hooks and conversations are functions
 * of the test. The first test follows a subagent that the call waits for. The second keeps two in
 * the background, held by signals, lets one finish and stops the other.
 */
import { readFileSync } from 'node:fs'
import { afterEach, expect, it, vi } from 'vitest'
import type { HookInput } from '../agent-sdk/types'
import { ToolTestBed } from './testing/tool-context'
import { taskTool } from './tools/task'
import { taskOutputTool } from './tools/task-output'
import type { NestedConversation } from './tools/tool-types'

let bed: ToolTestBed
afterEach(() => bed.dispose())

it('frames the conversation of a subagent with hooks and returns its answer', async () => {
  // Hooks and the conversation share one list, so its order shows that the hooks stand around the
  // conversation.
  const seen: (HookInput | NestedConversation)[] = []
  bed = new ToolTestBed({
    callHook: async input => {
      seen.push(input)
      return { continue: true }
    },
    runConversation: async conversation => {
      seen.push(conversation)
      return { text: 'Found it', isError: false }
    },
  })
  const task = { description: 'Look', prompt: 'Where is it?', subagent_type: 'explore' }
  expect(await bed.run(taskTool, task)).toBe('Found it')
  const [start, conversation, stop] = seen
  expect(start).toMatchObject({ hook_event_name: 'SubagentStart', agent_type: 'explore' })
  expect(conversation).toMatchObject({ prompt: 'Where is it?', parentToolUseId: 'toolu_1' })
  expect((conversation as NestedConversation).tools).not.toContain('Write')
  // The closing hook must carry the id that the opening one announced.
  expect(stop).toEqual({
    hook_event_name: 'SubagentStop',
    agent_id: (start as { agent_id: string }).agent_id,
    agent_transcript_path: (conversation as NestedConversation).transcriptPath,
  })
  // An unknown type starts nothing; the answer names the types to choose from.
  expect(await bed.run(taskTool, { ...task, subagent_type: 'wizard' })).toContain('Choose one of: general-purpose')
})

it('waits for subagents in the background, and stops them', async () => {
  const answers = new AbortController()
  // Waits for the event itself. A signal that was aborted beforehand would not wake it.
  const comes = (signal: AbortSignal) => new Promise(resolve => signal.addEventListener('abort', resolve))
  bed = new ToolTestBed({
    runConversation: async ({ prompt, signal }) => {
      // `quick` waits for the test's own signal, `slow` for the one that stops its job, and then
      // fails as a broken-off conversation does.
      if (prompt === 'quick') await comes(answers.signal)
      else {
        await comes(signal)
        throw new Error('stopped')
      }
      return { text: `Done: ${prompt}`, isError: false }
    },
  })
  const start = async (prompt: string) => {
    const answer = await bed.run(taskTool, { description: 'd', prompt, run_in_background: true })
    // Without an id the whole answer is returned, so that a failed expectation shows it.
    return /agentId: ([\w-]+)/.exec(answer)?.[1] ?? answer
  }
  const quick = await start('quick')
  const slow = await start('slow')
  let isOver = false
  const over = bed.context.background.subagentsEnded().then(() => {
    isOver = true
  })
  expect(await bed.run(taskOutputTool, { task_id: quick })).toContain('Status: running')
  answers.abort()
  expect(await bed.run(taskOutputTool, { task_id: quick, block: true })).toBe('Status: completed\nDone: quick')
  await vi.waitFor(() => expect(bed.ends).toMatchObject([{ id: quick, status: 'completed' }]))
  expect(readFileSync(bed.context.background.find(quick)?.outputFile ?? '', 'utf8')).toBe('Done: quick')
  // One of the two still runs, so the wait for all subagents must not be over.
  expect(isOver).toBe(false)

  // Aborts the signal of `slow`. Its error then counts as `stopped` and not as `failed`.
  bed.context.background.stopAll({ shells: false })
  await over
  expect(bed.ends[1]).toMatchObject({ id: slow, status: 'stopped' })
})
