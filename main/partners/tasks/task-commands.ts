import { sha256 } from '../../../platform/sha256'
import { insertRow, selectOne } from '../../content/rows'
import type { Connection } from '../../store/database-runtime'
import { parseJsonRecord } from '../../store/stored-values'

/** Something that is done once, however often it is asked for under its key. */
export interface TaskCommand {
  workspaceId: string
  principalId: string
  commandKind: 'start' | 'continue' | 'complete'
  idempotencyKey: string
  /** Hashed as it stands: the order of its members is a stored format. */
  payload: { taskId: string; sessionId?: string }
}

export const corruptResult = (): Error => new Error('Task command result is corrupt')

/** What the command gave the first time, or nothing when this is the first time. */
export function findCommandResult(connection: Connection, command: TaskCommand): Record<string, unknown> | undefined {
  const stored = selectOne<{ payloadSha256: string; resultJson: string }>(
    connection,
    `SELECT payload_sha256, result_json FROM workspace_task_commands WHERE workspace_id = @workspaceId
     AND principal_id = @principalId AND command_kind = @commandKind AND idempotency_key = @idempotencyKey`,
    command,
  )
  if (!stored) return undefined
  if (stored.payloadSha256 !== sha256(JSON.stringify(command.payload))) {
    throw new Error('TASK_COMMAND_IDEMPOTENCY_CONFLICT')
  }
  const result = parseJsonRecord('Task command result', stored.resultJson)
  if (result.taskId !== command.payload.taskId) throw corruptResult()
  return result
}

/** Comes last in the transaction that carries the command out. */
export function recordCommand(connection: Connection, command: TaskCommand, result: object, createdAt: string): void {
  const { payload, ...key } = command
  const payloadSha256 = sha256(JSON.stringify(payload))
  insertRow(connection, 'workspace_task_commands', { ...key, payloadSha256, resultJson: result, createdAt })
}
