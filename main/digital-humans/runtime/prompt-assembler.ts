/*
 * Joins the platform's and the role's prompt into a stable system prompt, and puts what varies by
 * turn into a separate context block. Both texts are hashed together, and the hash goes into a
 * snapshot with the ids and versions that led to it. The assembler stores nothing: the caller gets
 * the texts and the snapshot back. Ids and times come from the clock that is passed in, so a test
 * can fix them.
 */
import { createHash } from 'node:crypto'
import { strangersText } from '../../../common/strangers-text'
import { createLogger } from '../../logging/debug-logger'
import { type RuntimeClock, runtimeClock } from '../runtime-clock'
import type { RoleInstance, RuntimePromptSnapshot } from '../runtime-records'

export interface PromptAssemblyInput
  extends Pick<
    RuntimePromptSnapshot,
    | 'sessionId'
    | 'workspaceTaskId'
    | 'executorId'
    | 'executorVersion'
    | 'platformPromptVersion'
    | 'rolePromptVersion'
    | 'memoryRefs'
  > {
  /** With the tool scope that is in force. */
  role: RoleInstance
  platformPrompt: string
  rolePrompt: string
  /** What the user wants of this turn. */
  turnGoal?: string
  artifactRefs?: readonly { artifactId: string }[]
}

export interface RuntimePromptAssembly {
  /** Stays the same from turn to turn. */
  cachedSystemPrompt: string
  perTurnContext: string
  snapshot: RuntimePromptSnapshot
}

const logger = createLogger('digital-human:prompt')

/** Puts a role's prompt together and describes it in a snapshot. */
export class RuntimePromptAssembler {
  constructor(private readonly clock: RuntimeClock = runtimeClock) {}

  assemble(input: PromptAssemblyInput): RuntimePromptAssembly {
    const { platformPrompt, rolePrompt, role, sessionId, workspaceTaskId, executorId, memoryRefs } = input
    const { platformPromptVersion, rolePromptVersion, executorVersion } = input
    // Blank parts are dropped before joining, so a missing platform prompt leaves no empty lines
    // in front: " " and " a writer " give "a writer".
    const cachedSystemPrompt = [platformPrompt.trim(), rolePrompt.trim()].filter(Boolean).join('\n\n')
    const perTurnContext = buildPerTurnContext(input)
    // The context opens with the session and role ids, so equal prompts in two sessions still hash
    // differently. Sixteen hex digits keep 64 bits, enough to tell prompts apart in a log.
    const assembledHash = createHash('sha256')
      .update(`${cachedSystemPrompt}\n---runtime-context---\n${perTurnContext}`)
      .digest('hex')
      .slice(0, 16)
    const snapshot: RuntimePromptSnapshot = {
      id: this.clock.createId('prompt-snapshot'),
      sessionId,
      roleInstanceId: role.id,
      workspaceTaskId,
      executorId,
      platformPromptVersion,
      rolePromptVersion,
      executorVersion,
      memoryRefs,
      assembledHash,
      createdAt: this.clock.now(),
    }
    // Logs the lengths of the texts and not the texts themselves.
    logger.debug('[digital-human:prompt] assembled', {
      ...snapshot,
      cachedChars: cachedSystemPrompt.length,
      perTurnChars: perTurnContext.length,
    })
    return { cachedSystemPrompt, perTurnContext, snapshot }
  }
}

export function buildPerTurnContext(input: PromptAssemblyInput): string {
  const { sessionId, role, turnGoal, memoryRefs = [], artifactRefs = [] } = input
  const { apps, agents, sources, skills, features } = role.toolScope
  // An unset list and an empty one both read "none", which tells the model outright that nothing
  // of that kind is allowed.
  const listed = (items: readonly string[] = []) => items.join(', ') || 'none'
  return [
    `<runtime_context session_id="${sessionId}" role_id="${role.id}">`,
    `Current goal: ${strangersText(turnGoal?.trim() || 'general turn')}`,
    `Allowed apps: ${listed(apps)}`,
    `Allowed agents: ${listed(agents)}`,
    `Allowed sources: ${listed(sources)}`,
    `Allowed skills: ${listed(skills)}`,
    ...(memoryRefs.length > 0 ? [`Memory refs: ${listed(memoryRefs)}`] : []),
    ...(artifactRefs.length > 0 ? [`Artifact refs: ${listed(artifactRefs.map(ref => ref.artifactId))}`] : []),
    ...(features?.materialLibrary === true ? ['Material library: enabled'] : []),
    '</runtime_context>',
  ].join('\n')
}
