import type { z } from 'zod'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { MermaidValidateSchema } from '../session-server/session-tool-schemas'
import { reportResponse, type SessionToolResult } from '../tool-result'

/** Asks the parser that also draws the diagram in the conversation. */
export async function handleMermaidValidate(
  _context: SessionToolContext,
  { code }: z.output<typeof MermaidValidateSchema>,
): Promise<SessionToolResult> {
  try {
    // A large package that few sessions need.
    const { default: mermaid } = await import('mermaid')
    await mermaid.parse(code)
    return report({ valid: true, message: 'Diagram syntax is valid' })
  } catch (error) {
    return report({
      valid: false,
      error: (error instanceof Error && error.message) || 'Unknown parse error',
      suggestion: 'Check the syntax against the bundled Mermaid documentation',
    })
  }
}

const report = (result: { valid: boolean; [field: string]: unknown }): SessionToolResult =>
  reportResponse(JSON.stringify(result, null, 2), !result.valid)
