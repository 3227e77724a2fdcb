/*
 * Turns a tool definition with a zod schema into a tool that checks its input before it runs. The
 * same schema gives the JSON schema shown to the model and the check of what the model sends.
 * Input that fails is repaired once, where a text stands in place of another type, and checked
 * again before the call is refused.
 */
import { z } from 'zod'
import { firstIssues } from '../../agent-sdk/argument-issues'
import type { BuiltInTool, ToolContext, ToolOutcome } from './tool-types'

interface ToolDefinition<Input extends z.ZodObject> {
  name: string
  description: string
  input: Input
  isReadOnly: boolean
  /** Tools that change nothing on this computer need not; left out, it is the opposite of `isReadOnly`. */
  runsInTurn?: boolean
  run(input: z.output<Input>, context: ToolContext): Promise<ToolOutcome>
}

/** A tool whose input is checked before it runs. */
export function defineTool<Input extends z.ZodObject>(tool: ToolDefinition<Input>): BuiltInTool {
  // Describes the input as it is before parsing, which is what the model has to write.
  const { $schema: _, ...inputSchema } = z.toJSONSchema(tool.input, { io: 'input' })
  return {
    name: tool.name,
    description: tool.description,
    inputSchema,
    isReadOnly: tool.isReadOnly,
    runsInTurn: tool.runsInTurn ?? !tool.isReadOnly,
    run: async (input, context) => tool.run(checkInput(tool, input), context),
  }
}

function checkInput<Input extends z.ZodObject>(tool: ToolDefinition<Input>, input: Record<string, unknown>) {
  const first = tool.input.safeParse(input)
  if (first.success) return first.data
  // Some models write numbers, switches and lists as texts.
  const repaired = { ...input }
  // Touches only top-level fields that hold a text where another type is wanted: offset '2'
  // becomes the number 2, while a text in a text field stays as it is.
  for (const { path, code } of first.error.issues) {
    const [field] = path
    const value = typeof field === 'string' ? input[field] : undefined
    if (code === 'invalid_type' && path.length === 1 && typeof value === 'string') {
      repaired[String(field)] = parsedOrSame(value)
    }
  }
  // The repaired input goes through the whole check again, since '"two"' parses well and is still
  // no number.
  const second = tool.input.safeParse(repaired)
  if (second.success) return second.data
  // Reports the issues of the first check, which are about what the model really sent.
  const problems = firstIssues(first.error).map(({ path, message }) => `${path.join('.') || 'input'}: ${message}`)
  throw new Error(`Input validation error: Invalid arguments for tool ${tool.name}: ${problems.join('; ')}`)
}

function parsedOrSame(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
