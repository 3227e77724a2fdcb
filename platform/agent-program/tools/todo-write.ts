/*
 * Takes the whole list of steps and answers with a short count and the step to do now. Nothing is
 * stored here: the list exists only in the input of the call.
 */
import { z } from 'zod'
import { defineTool } from './define-tool'

const todoSchema = z.object({
  content: z.string().min(1).describe('What is to be done, such as "Run the tests"'),
  status: z.enum(['pending', 'in_progress', 'completed']),
  activeForm: z.string().optional().describe('The same while it is being done, such as "Running the tests"'),
})

export const todoWriteTool = defineTool({
  name: 'TodoWrite',
  description: `Keeps the list of steps that the user sees while you work. Each call replaces the whole list.

- Use it for tasks with three or more steps, or when the user names several things to do; not for a single simple step.
- Keep exactly one step \`in_progress\`. Mark a step \`completed\` as soon as it is really done, not in batches at the end.
- Add steps that turn up, and remove those that are no longer needed.`,
  input: z.object({ todos: z.array(todoSchema).describe('The whole list, in order') }),
  isReadOnly: true,
  async run({ todos }) {
    const open = todos.filter(todo => todo.status !== 'completed')
    // Without a step in progress the first open one is named: one completed and two pending steps
    // give "2 of 3 steps are open" and the second step. An empty list counts as done.
    const next = open.find(todo => todo.status === 'in_progress') ?? open[0]
    const rest = next ? `${open.length} of ${todos.length} steps are open. Now: ${next.content}` : 'All steps are done.'
    return { content: `The list is up to date. ${rest}` }
  },
})
