import { isRecord } from '../../../common/is-record'
import { isNonBlank } from './field-rules'

/** The kind of run that produced content. */
export type ExecutionOrigin = 'script' | 'app' | 'workflow' | 'agent'

export interface ExecutionProvenance {
  rootExecutionRunId: string
  executionRunId: string
  taskAttemptId?: string
}

/** Who acts. The caller builds it from its own state, never from what a model or a page says. */
export interface WorkspaceContentTrustedContext {
  principalId: string
  workspaceId: string
  sessionId?: string
  origin: 'authenticated_user' | ExecutionOrigin
  canWriteContent: boolean
  canPublishContent?: boolean
  execution?: ExecutionProvenance
  /** Where the user has the published file already. */
  userFilePath?: string
}

export const namesPrincipal = ({ principalId, workspaceId }: WorkspaceContentTrustedContext): boolean =>
  isNonBlank(principalId) && isNonBlank(workspaceId)

/** Runs before the command's shape is known. */
export function validateTrustedContext(context: WorkspaceContentTrustedContext, command: unknown) {
  const forbidden = (message: string) => ({ ok: false, code: 'FORBIDDEN', message }) as const
  const { execution } = context
  const isUser = context.origin === 'authenticated_user'
  if (!namesPrincipal(context) || context.canWriteContent !== true) {
    return forbidden('Workspace content write is not authorized')
  }
  if (!isUser && !execution) return forbidden('Generated changes require trusted Execution Run provenance')
  if (execution && !(isNonBlank(execution.rootExecutionRunId) && isNonBlank(execution.executionRunId))) {
    return forbidden('Execution provenance is incomplete')
  }
  if (!isUser && isRecord(command) && isRecord(command.proposal) && command.proposal.kind === 'import_resource') {
    return forbidden('ImportResource requires an authenticated user command')
  }
  return undefined
}

/** The provenance as revisions, candidates and artifacts keep it. */
export const producedBy = ({ execution }: WorkspaceContentTrustedContext) => ({
  producedByRootExecutionRunId: execution?.rootExecutionRunId,
  producedByExecutionRunId: execution?.executionRunId,
  producedByAttemptId: execution?.taskAttemptId,
})
