/*
 * Gathers what a turn starts from. The tool snapshot is settled first, because the same call
 * yields the role and policy in force; the business rows follow, and the prompts are read last.
 * The class keeps no state between calls, so a cleared prompt or a changed scope shows in the next
 * turn.
 */
import { sha256 } from '../../../platform/sha256'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { readPromptAsset } from '../prompt-assets'
import type { DigitalHumanRuntimePolicy, RoleInstance } from '../runtime-records'
import { type BusinessContext, type ContextOwner, readBusinessContext } from './context-queries'
import { ensureToolSnapshot, type ToolSnapshot } from './tool-snapshots'

/** Everything that one turn of a partner starts from. */
export interface AgentContext {
  /** With the tool scope that is in force. */
  role: RoleInstance
  policy: DigitalHumanRuntimePolicy
  policyId: string
  tools: ToolSnapshot
  systemPrompt: PromptText
  rolePrompt: PromptText
  business: BusinessContext
}

/** A prompt may be empty: the user can clear it, and a package can come without one. */
export interface PromptText {
  text: string
  /** The SHA-256 of the text. */
  hash: string
}

export class AgentContextAssembler {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
  ) {}

  assemble({ roleInstanceId, ...owner }: ContextOwner & { roleInstanceId: string }): AgentContext {
    const { sessionId, digitalHumanId } = owner
    const { inForce, snapshot: tools } = ensureToolSnapshot(this.database, sessionId, roleInstanceId)
    const { role, policy, policyId } = inForce
    // Checked before the business rows and the prompts are read, so a paused role costs neither.
    if (role.status !== 'active') throw new Error(`Agent context role is invalid: ${roleInstanceId}`)
    // One transaction around all the queries, so that tasks, runs and memories show the same
    // state.
    const business = this.database.readTransaction(connection => readBusinessContext(connection, owner))
    // Also the case for a deleted session, or one bound to another digital human.
    if (!business) throw new Error(`Agent context is incomplete for session: ${sessionId}`)
    return {
      role: { ...role, toolScope: tools.scope },
      policy,
      policyId,
      tools,
      business,
      systemPrompt: this.readPrompt(digitalHumanId, 'system'),
      rolePrompt: this.readPrompt(digitalHumanId, 'role'),
    }
  }

  resolveEffectiveToolScope(sessionId: string, roleInstanceId: string): ToolSnapshot {
    return ensureToolSnapshot(this.database, sessionId, roleInstanceId).snapshot
  }

  private readPrompt(digitalHumanId: string, kind: 'system' | 'role'): PromptText {
    // Hashed after trimming: blank lines around a prompt leave its hash alone, and a file of
    // blanks counts as empty.
    const text = readPromptAsset(this.files, digitalHumanId, kind).trim()
    return { text, hash: sha256(text) }
  }
}
