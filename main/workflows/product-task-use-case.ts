import type { PermissionMode } from '../../common/config/permission-modes'
import type { ThinkingLevel } from '../../common/config/thinking-levels'
import type { ProductTaskFollowUpInput } from '../../common/partners/product-task'
import type { SessionRuntimePolicy } from '../../common/partners/runtime-policy'
import type {
  CreateSessionOptions,
  SendMessageOptions,
  Session,
  StoredAttachment,
} from '../../common/sessions/session-types'
import { uniqueStrings } from '../../common/unique-strings'

interface ActorPolicy {
  permissionMode: PermissionMode
  source: 'local' | 'dingtalk'
}

/** Who starts a conversation with a partner: the user at the desktop, a schedule, or somebody in a chat channel. */
export const ACTOR_POLICIES = {
  local: { permissionMode: 'allow-all', source: 'local' },
  scheduled: { permissionMode: 'allow-all', source: 'local' },
  dingtalk: { permissionMode: 'allow-all', source: 'dingtalk' },
} as const satisfies Record<string, ActorPolicy>

export interface ProductTaskOptions extends Pick<CreateSessionOptions, 'labels' | 'channelMeta' | 'triggeredBy'> {
  actor: keyof typeof ACTOR_POLICIES
  /** The partner. */
  workspaceCode: string
  name?: string
  model?: string
  runtimePolicy: Partial<
    Pick<SessionRuntimePolicy, 'systemPromptAppend' | 'systemPromptPreset' | 'enabledSourceSlugs' | 'allowedSkillSlugs'>
  >
  /** Only the user at the desktop can choose it. */
  permissionMode?: PermissionMode
}

export interface ProductTaskStartInput extends ProductTaskOptions {
  /** The agent workspace. */
  workspaceId: string
  createSession(workspaceId: string, options: CreateSessionOptions): Promise<Session>
}

export interface ProductTaskFollowUp extends ProductTaskFollowUpInput {
  setThinkingLevel(sessionId: string, level: ThinkingLevel): void | Promise<void>
  setSessionModel(sessionId: string, model: string): void | Promise<void>
  sendMessage(
    sessionId: string,
    prompt: string,
    storedAttachments?: StoredAttachment[],
    options?: SendMessageOptions,
  ): Promise<void>
}

/** The rules under which every conversation with a partner starts and goes on. */
export class ProductTaskUseCase {
  start(input: ProductTaskStartInput): Promise<Session> {
    return input.createSession(input.workspaceId, this.buildSessionOptions(input))
  }

  async followUp(input: ProductTaskFollowUp): Promise<void> {
    const { sessionId, thinkingLevel, model } = input
    if (thinkingLevel) await input.setThinkingLevel(sessionId, thinkingLevel)
    if (model !== undefined) await input.setSessionModel(sessionId, model)
    await input.sendMessage(sessionId, input.prompt, input.storedAttachments, input.options)
  }

  buildSessionOptions(input: ProductTaskOptions): CreateSessionOptions {
    const { actor, workspaceCode, runtimePolicy, channelMeta, triggeredBy } = input
    const { permissionMode, source } = ACTOR_POLICIES[actor]
    const labels = uniqueStrings(input.labels)
    return {
      permissionMode: (actor === 'local' && input.permissionMode) || permissionMode,
      enabledSourceSlugs: runtimePolicy.enabledSourceSlugs ?? [],
      allowedSkillSlugs: runtimePolicy.allowedSkillSlugs ?? [],
      businessWorkspaceCode: workspaceCode,
      agentId: workspaceCode,
      source,
      ...filled({
        name: input.name,
        model: input.model,
        systemPromptPreset: runtimePolicy.systemPromptPreset,
        systemPromptAppend: runtimePolicy.systemPromptAppend,
      }),
      ...(labels.length > 0 && { labels }),
      ...(channelMeta && { channelMeta }),
      ...(triggeredBy && { triggeredBy }),
    }
  }
}

/** The trimmed texts, without the blank ones. */
function filled<Key extends string>(texts: Record<Key, string | undefined>): Partial<Record<Key, string>> {
  const trimmed = Object.entries<string | undefined>(texts).map(([key, text]) => [key, text?.trim()] as const)
  return Object.fromEntries(trimmed.filter(([, text]) => text)) as Partial<Record<Key, string>>
}
