/*
 * Offers subagents to the model as a tool. The description is put together from `SUBAGENT_TYPES`,
 * and `runSubagent` does the work of a call, so this code only joins the two and sets the form of
 * the input.
 */
import { z } from 'zod'
import { runSubagent, SUBAGENT_TYPES } from '../subagents'
import { defineTool } from './define-tool'

/**
 * Built once, when the module loads: a type added to the table appears in the description by
 * itself, and its `purpose` is what the model chooses by.
 */
const types = Object.entries(SUBAGENT_TYPES).map(([name, { purpose }]) => `- \`${name}\`: ${purpose}`)

export const taskTool = defineTool({
  name: 'Task',
  description: `Gives a task to a subagent, which works on it by itself and returns one answer.

Subagents:
${types.join('\n')}

- Use it for searches and work whose many steps would only fill this conversation. For one file or one known place, Read and Grep are quicker.
- The subagent knows nothing of this conversation. Put into \`prompt\` what it has to do, what is known already, and what its answer must contain.
- Several tasks that don't depend on each other run at the same time when you start them in one answer.
- The user does not see the subagent's answer: tell what matters of it.`,
  input: z.object({
    description: z.string().describe('The task in three to five words, for the user'),
    prompt: z.string().min(1).describe('The whole task'),
    subagent_type: z.string().optional().describe('One of the subagents above; `general-purpose` when left out'),
    run_in_background: z
      .boolean()
      .optional()
      .describe('Answer at once with an agentId, and let the subagent go on; TaskOutput then gives its answer'),
  }),
  // Every call that the subagent makes is checked by itself.
  isReadOnly: true,
  run: runSubagent,
})
