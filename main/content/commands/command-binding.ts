/*
 * Condenses a command and its trusted context into the record by which a repetition is recognized.
 * The apply step looks up an earlier binding and then asks whether both stand for the same
 * command.
 */
import { sha256 } from '../../../platform/sha256'
import type { WorkspaceContentApplyCommand } from './apply-command'
import { canonicalJson } from './canonical-json'
import type { WorkspaceContentTrustedContext } from './trusted-context'

/** The first four members say which command this is; a repetition must agree in the other two. */
export interface ContentCommandBinding {
  workspaceId: string
  principalId: string
  commandKind: 'apply'
  idempotencyKey: string
  targetKey: string
  /**
   * Covers the whole command through its canonical text, so the order of members makes no
   * difference but a changed title does.
   */
  payloadSha256: string
}

export function createBinding(
  { workspaceId, principalId }: WorkspaceContentTrustedContext,
  command: WorkspaceContentApplyCommand,
): ContentCommandBinding {
  const { target, idempotencyKey } = command
  return {
    workspaceId,
    principalId,
    commandKind: 'apply',
    idempotencyKey,
    targetKey:
      target.kind === 'new' ? `new:${target.worksetKind}` : `workset:${target.worksetId}:${target.expectedHead}`,
    payloadSha256: sha256(canonicalJson(command)),
  }
}

/**
 * Leaves out the first four members, so the two bindings must already have been matched by those.
 */
export const isSameCommand = (one: ContentCommandBinding, other: ContentCommandBinding): boolean =>
  one.targetKey === other.targetKey && one.payloadSha256 === other.payloadSha256
