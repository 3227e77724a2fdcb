/*
 * Takes the staged files named in a run's receipt into the content of a session and returns the
 * result with those entries rewritten as applied. The outer call binds the services, and the inner
 * function handles one run. Session and paths are checked before the content service is called, so
 * a failure there leaves the content untouched.
 */
import type { AppStagedOutput } from '../../../common/apps/app-runs'
import type { WorkspaceContentSessionService } from '../../content/session/content-session-service'
import type { SessionManager } from '../../sessions/session-manager'
import type { ContentOutputApplier } from './run-results'

/** Takes all files of a run into the content of its conversation, as one operation. */
export const createContentOutputApplier =
  (
    sessions: Pick<SessionManager, 'getSession' | 'getCurrentContentExecutionRunId' | 'adoptContentExecutionRun'>,
    content: Pick<WorkspaceContentSessionService, 'applyDeclaredFiles'>,
    principalId: () => string,
  ): ContentOutputApplier =>
  async ({ result, sessionId, producer }) => {
    const session = await sessions.getSession(sessionId)
    if (!session) throw new Error(`Owning Session not found for APP output: ${sessionId}`)
    if (!result.receipt) return result
    const staged = result.receipt.stagedOutputs
    const files = staged.map(({ name, path }) => {
      // One missing path fails the whole run's takeover, before any of its files is applied.
      if (!path) throw new Error(`APP staged output is missing a path: ${name}`)
      return { sourcePath: path, displayName: name }
    })
    const applied = await content.applyDeclaredFiles({
      principalId: principalId(),
      workspaceId: session.workspaceId,
      sessionId,
      operationId: result.taskId,
      rootExecutionRunId: sessions.getCurrentContentExecutionRunId(sessionId),
      origin: producer,
      files,
    })
    if (applied[0]) sessions.adoptContentExecutionRun(sessionId, applied[0].rootExecutionRunId)
    // Entries are matched by position, so `files` must keep the order of `staged`. A place without
    // an applied entry gets undefined ids.
    const stagedOutputs = staged.map(({ name, description }, place): AppStagedOutput => {
      const { worksetId, revisionId } = applied[place] ?? {}
      return { name, description, status: 'applied', worksetId, revisionId }
    })
    return { ...result, receipt: { ...result.receipt, stagedOutputs } }
  }
