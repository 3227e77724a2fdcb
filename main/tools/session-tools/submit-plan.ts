import { existsSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import type { z } from 'zod'
import { readJudgedFile } from '../../store/path-containment'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { SubmitPlanSchema } from '../session-server/session-tool-schemas'
import { errorResponse, failureReason, type SessionToolResult, successResponse } from '../tool-result'

/** Shows the user a plan. The session manager ends the running turn while this call is still open. */
export async function handleSubmitPlan(
  { callbacks }: SessionToolContext,
  input: z.output<typeof SubmitPlanSchema>,
): Promise<SessionToolResult> {
  // It would be looked for in this program's folder, not where the agent works.
  if (!isAbsolute(input.planPath)) {
    return errorResponse(`Plan file not found at ${input.planPath}. Please give the absolute path of the plan file.`)
  }
  const { planPath } = input
  if (!existsSync(planPath)) {
    return errorResponse(`Plan file not found at ${planPath}. Please write the plan file first using the Write tool.`)
  }
  try {
    // Whoever shows the plan reads it again; the model learns of an unreadable file only here.
    await readJudgedFile(planPath)
  } catch (error) {
    return errorResponse(`Failed to read plan file: ${failureReason(error)}`)
  }
  await callbacks.onPlanSubmitted?.(planPath)
  return successResponse('Plan submitted for review. Waiting for user feedback.')
}
