/*
 * Lets the model read, write and list long-term memories. Reading can search by keywords, while
 * listing narrows by kind and number only. The tools pass their host callbacks on unwrapped, and
 * each description ends with the shared guard sentence.
 */
import { z } from 'zod'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import { serviceTool, USER_FACING_INTERNAL_COPY_GUARD } from './workspace-tool'
import type { WorkspaceToolContext } from './workspace-tool-callbacks'

/**
 * Free text and not an enum, so kinds beyond the three examples fit. It is optional already, which
 * is why memory_write declares a required kind of its own.
 */
const kind = z.string().optional().describe('Memory kind, for example fact, preference, or summary')
/**
 * At least 1 when given. How many memories come back without it is decided by the callback.
 */
const limit = z.number().min(1).optional().describe('Max memories to return')

/**
 * memory_write requires the kind and the content to be present, but an empty string fits both.
 */
export const memoryTools = (context: WorkspaceToolContext): ToolDefinition[] => [
  serviceTool(
    context,
    'memory_read',
    [
      "Read the digital employee's long-term memory when preferences, business facts, user habits, or earlier conclusions may matter.",
      'Memory is not professional knowledge, which the knowledge base holds.',
      USER_FACING_INTERNAL_COPY_GUARD,
    ],
    z.object({ query: z.string().optional().describe('Keywords'), kind, limit }),
    callbacks => callbacks.readRuntimeMemory,
  ),
  serviceTool(
    context,
    'memory_write',
    [
      'Write a concise, durable memory: a stable preference, a business fact, a habit of the user, or an important conclusion.',
      'Never write the state of a passing task, secrets, or unverified guesses.',
      USER_FACING_INTERNAL_COPY_GUARD,
    ],
    z.object({
      kind: z.string().describe('Memory kind, for example fact, preference, or summary'),
      content: z.string().describe('What to remember'),
      sourceSessionId: z.string().optional().describe('The session that the memory comes from'),
      confidence: z.number().optional().describe('Confidence from 0 to 1'),
      tags: z.array(z.string()).optional().describe('Tags of the memory'),
    }),
    callbacks => callbacks.writeRuntimeMemory,
  ),
  serviceTool(
    context,
    'memory_list',
    ['List the entries of the memory index, without unrelated knowledge.', USER_FACING_INTERNAL_COPY_GUARD],
    z.object({ kind, limit }),
    callbacks => callbacks.listRuntimeMemory,
  ),
]
