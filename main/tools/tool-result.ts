import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { isRecord } from '../../common/is-record'

/** What the handler of a session tool answers. */
export interface SessionToolResult {
  content: { type: 'text'; text: string }[]
  structuredContent?: Record<string, unknown>
  isError: boolean
}

/** A failure that tells the model, and the failure classifier, what to do next. */
export interface StructuredToolError {
  /** In upper snake case, such as "FILE_RESOURCE_TOOL_REQUIRED". */
  code: string
  stage: string
  message: string
  retryable: boolean
  nextAction: string
  executionState: string
}

const textResult = (text: string, isError: boolean): SessionToolResult => ({
  content: [{ type: 'text', text }],
  isError,
})

export const successResponse = (text: string, structured: Record<string, unknown> = {}): SessionToolResult => ({
  ...textResult(text, false),
  ...(Object.keys(structured).length > 0 && { structuredContent: structured }),
})

/** With a structured record the text shows that record in place of the message: failures are classified by it. */
export function errorResponse(message: string, structured: Record<string, unknown> = {}): SessionToolResult {
  const details = Object.keys(structured).length > 0 ? JSON.stringify(structured) : message
  return { ...textResult(`[ERROR] ${details}`, true), structuredContent: structured }
}

export const structuredErrorResponse = (error: StructuredToolError): SessionToolResult =>
  errorResponse(error.message, { error })

export const jsonResponse = (value: unknown): SessionToolResult => successResponse(JSON.stringify(value, null, 2))

/** A report that the model reads as it is. One about something invalid counts as a failed call. */
export const reportResponse = (text: string, hasErrors: boolean): SessionToolResult => textResult(text, hasErrors)

/** The reason of a failure, for texts that begin with what failed. */
export const failureReason = (error: unknown): string => (error instanceof Error && error.message) || 'Unknown error'

/** The message of a failure behind its code, when it has one. */
export function codedFailure(error: unknown): string {
  if (!isRecord(error)) return String(error)
  const message = typeof error.message === 'string' ? error.message : String(error)
  return typeof error.code === 'string' ? `${error.code}: ${message}` : message
}

/** The result as the agent SDK takes it. */
export const convertResult = ({ content, structuredContent, isError }: SessionToolResult): CallToolResult => ({
  content,
  ...(structuredContent && { structuredContent }),
  ...(isError && { isError }),
})
