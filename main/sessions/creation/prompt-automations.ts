/*
 * Turns a prompt from an automation into a new session and runs its first turn. The names
 * mentioned in the prompt are first sorted into sources and skills, which decide what the session
 * may use; then the session is created and the prompt sent to it. The caller gets the session's id
 * only when sending has completed, and a failure in either step rejects the call.
 */
import type { Workspace } from '../../../common/config/stored-config'
import type { PendingPrompt } from '../../config/automations/prompt-handler'
import { getLlmConnection } from '../../config/llm/llm-connections'
import { loadSkillBySlug } from '../../config/skills/merged-skills'
import { loadSource } from '../../config/sources/sources'
import { ensureLabelsExist } from '../labels/label-creation'
import { sessionLog } from '../session-platform'
import type { TurnRunner } from '../turns/turn-runner'
import type { SessionCreation } from './session-creation'

const NAME_LENGTH = 50

/** Runs the prompts of a workspace's automations, each as a session of its own. */
export class PromptAutomations {
  constructor(
    private readonly creation: SessionCreation,
    private readonly turnRunner: TurnRunner,
  ) {}

  /** Completes after the first turn of the new session. */
  async executePromptAutomation(
    { id: workspaceId, rootPath }: Pick<Workspace, 'id' | 'rootPath'>,
    automation: Omit<PendingPrompt, 'matcherId' | 'automationName'> & { automationName?: string },
  ): Promise<{ sessionId: string }> {
    // An automation that names no permission mode runs in safe, unlike a session created without
    // one, which gets allow-all.
    const { prompt, mentions, labels = [], permissionMode = 'safe', llmConnection, model, automationName } = automation
    if (llmConnection && !getLlmConnection(llmConnection)) {
      sessionLog.warn(`[Automations] llmConnection "${llmConnection}" not found, using default`)
    }
    const { sourceSlugs, skillSlugs } = resolveAutomationMentions(rootPath, mentions)
    const session = await this.creation.createSession(workspaceId, {
      name: automationName || `Automation: ${shorten(prompt)}`,
      labels: ensureLabelsExist(rootPath, labels),
      permissionMode,
      enabledSourceSlugs: sourceSlugs.length > 0 ? sourceSlugs : undefined,
      // A session only finds the workspace's skills that it is allowed.
      allowedSkillSlugs: skillSlugs,
      llmConnection,
      model,
      triggeredBy: { automationName, timestamp: Date.now() },
    })
    // The skills are passed again for this turn: the option above allows them in the session, this
    // one goes with the message.
    await this.turnRunner.sendMessage(session.id, prompt, undefined, { skillSlugs })
    return { sessionId: session.id }
  }
}

/** What the names after an "@" stand for. A source wins over a skill of the same name. */
function resolveAutomationMentions(
  workspaceRootPath: string,
  mentions: readonly string[],
): { sourceSlugs: string[]; skillSlugs: string[] } {
  const sourceSlugs: string[] = []
  const skillSlugs: string[] = []
  for (const mention of mentions) {
    if (loadSource(workspaceRootPath, mention)) sourceSlugs.push(mention)
    else if (loadSkillBySlug(workspaceRootPath, mention)) skillSlugs.push(mention)
    else sessionLog.warn(`[Automations] Unknown mention: @${mention}`)
  }
  return { sourceSlugs, skillSlugs }
}

/**
 * A prompt of 50 characters stays whole; one of 51 is cut to 50 and gets three dots, 53 in all.
 */
const shorten = (text: string): string => (text.length > NAME_LENGTH ? `${text.slice(0, NAME_LENGTH)}...` : text)
