import type { z } from 'zod'
import { isRecord } from '../../../common/is-record'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { FileResourceInspectSchema, FileResourceQuerySchema } from '../session-server/session-tool-schemas'
import { codedFailure, errorResponse, type SessionToolResult, successResponse } from '../tool-result'

const UNAVAILABLE = 'File Resource Runtime is unavailable.'

export const handleFileResourceList = ({ callbacks }: SessionToolContext): Promise<SessionToolResult> =>
  answer(() => {
    if (!callbacks.fileResourceListFn) throw new Error(UNAVAILABLE)
    return callbacks.fileResourceListFn()
  })

export const handleFileResourceInspect = (
  { callbacks }: SessionToolContext,
  input: z.output<typeof FileResourceInspectSchema>,
): Promise<SessionToolResult> =>
  answer(() => {
    if (!callbacks.fileResourceInspectFn) throw new Error(UNAVAILABLE)
    return callbacks.fileResourceInspectFn(input)
  })

/** The answer comes inline and says that nothing is left to wait for. */
export const handleFileResourceQuery = (
  { callbacks }: SessionToolContext,
  input: z.output<typeof FileResourceQuerySchema>,
): Promise<SessionToolResult> =>
  answer(async () => {
    if (!callbacks.fileResourceQueryNativeTextFn) throw new Error('File Resource Runtime query is unavailable.')
    const result = await callbacks.fileResourceQueryNativeTextFn(input)
    const members = isRecord(result) ? result : { data: result }
    return { ...members, kind: 'inline', status: 'completed', operationComplete: true }
  })

async function answer(ask: () => unknown): Promise<SessionToolResult> {
  try {
    return successResponse(JSON.stringify(await ask()))
  } catch (error) {
    return errorResponse(codedFailure(error))
  }
}
