/*
 * Brings session, agent and text into the state that a turn needs. The runtime policy is written
 * to the session header and then reaches the agent, either as a changed prompt or by dropping the
 * agent so that a new one is made. Sources required by skills are added to the same header, and
 * applySourceRuntime later hands the enabled ones to the agent with refreshed sign-ins. The text
 * is assembled from the message and the reminders, which uses up the state behind some of them.
 */
import type { SendMessageOptions } from '../../../common/sessions/session-types'
import type { LoadedSource } from '../../../common/sources/source-types'
import { uniqueStrings } from '../../../common/unique-strings'
import type { AgentBackend } from '../../agent/backend/backend-types'
import { isRuntimeOwnedSession } from '../../config/sessions/session-fields'
import { getSessionPath } from '../../config/sessions/session-folders'
import { loadRuntimeSkillCatalog } from '../../config/skills/runtime-skill-catalog'
import { getSourcesBySlugs, loadAllSources } from '../../config/sources/sources'
import type { PerfSpan } from '../../logging/perf'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { isSourceUsable } from '../../sources/source-kinds'
import { textOrNull } from '../../store/stored-values'
import type { SessionAgents } from '../agents/session-agents'
import { summarizeRuntimeHookError } from '../records/log-text'
import type { ManagedSession } from '../records/managed-session'
import type { HeaderChange, SessionPersistence } from '../registry/session-persistence'
import { sessionLog } from '../session-platform'
import { sessionRuntimeHooks, type TurnRuntimePolicy } from '../session-runtime-hooks'
import type { AppToolset } from '../settings/app-toolset'
import { applySourceServers, refreshOAuthTokensIfNeeded } from '../sources/source-servers'
import { sessionIdentity } from './content-run'
import { hasUntoldStaleToolset, turnReminders } from './turn-reminders'
import type { TurnState } from './turn-state'

/** What an agent has to have and to know before it gets a message. */
export class TurnContextAssembler {
  constructor(
    private readonly persistence: SessionPersistence,
    private readonly turnState: TurnState,
    private readonly agents: SessionAgents,
    private readonly toolset: AppToolset,
  ) {}

  async prepareRuntimePolicyForTurn(session: ManagedSession, message: string, internal: boolean): Promise<void> {
    if (internal) return
    const policy = await readPolicy(session, message)
    if (!policy) return
    // An empty list counts as a decision about sources too; undefined alone means that the policy
    // leaves them open.
    this.turnState.setCurrentTurn(session, { hasSourcesOfRole: policy.enabledSourceSlugs !== undefined })
    const change = headerChangeOf(policy)
    // The values from before the change, taken first because changeHeader puts the new ones on the
    // session and the comparisons below need both.
    const { systemPromptAppend, systemPromptPreset, allowedSkillSlugs, agent } = { ...session }
    this.persistence.changeHeader(session, change)

    // A missing preset and an empty one count as the same, so moving between them does not cost
    // the session its agent.
    const isPresetChanged = (session.systemPromptPreset ?? '') !== (systemPromptPreset ?? '')
    const isSkillScopeChanged = !isSameList(session.allowedSkillSlugs, allowedSkillSlugs)
    if (agent && (isPresetChanged || isSkillScopeChanged)) {
      sessionLog.info('[runtime-hooks] runtime agent policy changed; recreating agent', {
        sessionId: session.id,
        systemPromptPreset: session.systemPromptPreset,
        systemPromptAppendChars: session.systemPromptAppend?.length ?? 0,
        isPresetChanged,
        isSkillScopeChanged,
        allowedSkillCount: session.allowedSkillSlugs?.length ?? 0,
      })
      await this.agents.dropAgent(session, { keepsSources: true })
    } else if (agent && textOrNull(systemPromptAppend) !== textOrNull(session.systemPromptAppend)) {
      // A new agent would begin with a cold prompt cache.
      agent.updateSystemPromptAppend(session.systemPromptAppend)
    }
  }

  /** The text for the model, with the reminders that apply. */
  assembleChatContext(
    session: ManagedSession,
    message: string,
    options: SendMessageOptions,
  ): { effectiveMessage: string; toolMetadataSessionDir: string } {
    // The reminders have to be built before the next two lines, which clear the state they are
    // drawn from.
    const effectiveMessage = [message, ...turnReminders(session, options)].join('\n\n')
    this.turnState.setInterrupted(session, false)
    // A message of the program does not use up the notice about a stale toolset; it waits for the
    // next message of the user.
    if (!options.internal && hasUntoldStaleToolset(session)) this.toolset.noteStaleNoticeGiven(session)
    return { effectiveMessage, toolMetadataSessionDir: getSessionPath(session.workspace.rootPath, session.id) }
  }

  /** Enables the usable sources that the skills require, and those that are named. */
  async prepareSkillSourcePreload(
    session: ManagedSession,
    skillSlugs: readonly string[],
    sourceSlugs: readonly string[] = [],
  ): Promise<{ toEnable: string[]; skipped: string[] }> {
    const { workspace, allowedSkillSlugs, enabledSourceSlugs = [] } = session
    const { rootPath: workspaceRoot } = workspace
    const catalog = loadRuntimeSkillCatalog({ workspaceRoot, allowedWorkspaceSkillSlugs: allowedSkillSlugs })
    // Skills that the catalog does not resolve ask for nothing. With "crm" enabled, a skill that
    // needs "crm" and "mail", and "mail" and "drive" named besides, this leaves "mail" and
    // "drive".
    const required = uniqueStrings([
      ...skillSlugs.flatMap(slug => catalog.resolve(slug)?.metadata.requiredSources ?? []),
      ...sourceSlugs,
    ]).filter(slug => !enabledSourceSlugs.includes(slug))
    const usable = getSourcesBySlugs(workspaceRoot, required)
      .filter(isSourceUsable)
      .map(({ config }) => config.slug)
    // Filtering the required list keeps its order. If "mail" is usable and "drive" is not, the
    // header becomes "crm", "mail", and "drive" is returned as skipped. A slug for which no source
    // was found is skipped as well.
    const toEnable = required.filter(slug => usable.includes(slug))
    if (toEnable.length > 0) {
      this.persistence.changeHeader(session, { enabledSourceSlugs: [...enabledSourceSlugs, ...toEnable] })
    }
    return { toEnable, skipped: required.filter(slug => !usable.includes(slug)) }
  }

  /** Gives the agent the session's sources as they are now. */
  async applySourceRuntime(session: ManagedSession, agent: AgentBackend, span: Pick<PerfSpan, 'mark'>): Promise<void> {
    const { rootPath } = session.workspace
    agent.setAllSources(await sourcesWithStatus(rootPath))
    span.mark('sources.loaded')
    const slugs = session.enabledSourceSlugs ?? []
    // The empty call tells the agent that no source is enabled now, which it would not learn if
    // the step were left out.
    if (slugs.length === 0) await agent.setSourceServers({}, {}, [])
    else {
      await applySources(session, agent, getSourcesBySlugs(rootPath, slugs))
      // Building and refreshing may have found that a source needs a new sign-in.
      agent.setAllSources(await sourcesWithStatus(rootPath))
    }
    span.mark('servers.applied')
  }
}

/**
 * Asks the runtime hooks for the policy of this message. An undefined result leaves the session as
 * it is.
 */
async function readPolicy(session: ManagedSession, message: string): Promise<TurnRuntimePolicy | undefined> {
  const { systemPromptPreset, systemPromptAppendOverride, allowedSkillSlugs = [] } = session
  try {
    // The flag can be fixed to false, because the caller has already returned for internal
    // messages.
    const turn = {
      ...sessionIdentity(session),
      systemPromptPreset,
      systemPromptAppendOverride,
      message,
      internal: false,
    }
    // The await matters: without it a rejected promise would leave the function past the catch
    // below.
    return await sessionRuntimeHooks().prepareTurnRuntimePolicy(turn)
  } catch (error) {
    sessionLog.error('[runtime-hooks] prepareTurnRuntimePolicy failed:', summarizeRuntimeHookError(error))
    // A session owned by the runtime fails its turn here. Any other goes on with narrower rights:
    // an allowed list of "pdf" becomes empty, which also replaces an existing agent, and a session
    // without a list is left unchanged.
    if (isRuntimeOwnedSession(session)) throw error
    // Nobody can say any more which skills are allowed.
    return allowedSkillSlugs.length > 0 ? { allowedSkillSlugs: [] } : undefined
  }
}

/**
 * Builds the header change from what the policy mentions. A prompt key that is present but blank
 * clears the stored value, while an absent key keeps it. For sources the value decides: an empty
 * list disables them, undefined leaves them.
 */
function headerChangeOf(policy: TurnRuntimePolicy): HeaderChange {
  const { systemPromptAppend, systemPromptPreset, allowedSkillSlugs, enabledSourceSlugs } = policy
  return {
    ...('systemPromptAppend' in policy && { systemPromptAppend: textOrNull(systemPromptAppend) ?? undefined }),
    ...('systemPromptPreset' in policy && { systemPromptPreset: textOrNull(systemPromptPreset) ?? undefined }),
    ...('allowedSkillSlugs' in policy && { allowedSkillSlugs: uniqueStrings(allowedSkillSlugs) }),
    ...(enabledSourceSlugs && { enabledSourceSlugs: uniqueStrings(enabledSourceSlugs) }),
  }
}

/**
 * Order counts, so the same skills in another order are a change. A missing list equals an empty
 * one.
 */
const isSameList = (a: readonly string[] = [], b: readonly string[] = []): boolean =>
  a.length === b.length && a.every((text, index) => text === b[index])

/**
 * Reads the credential status anew at each call and puts it on a copy of the source. The checks
 * run side by side, and one that rejects fails the whole list.
 */
const sourcesWithStatus = (workspaceRootPath: string): Promise<LoadedSource[]> =>
  Promise.all(
    loadAllSources(workspaceRootPath).map(async source => ({
      ...source,
      credentialStatus: await getSourceCredentialManager().inspectCredentialStatus(source),
    })),
  )

async function applySources(session: ManagedSession, agent: AgentBackend, sources: LoadedSource[]): Promise<void> {
  const { tokensRefreshed, failedSources } = await refreshOAuthTokensIfNeeded(session, agent, sources)
  const failed = failedSources.map(({ slug }) => slug)
  if (failed.length > 0) sessionLog.warn('[OAuth] Some sources failed token refresh:', failed.join(', '))
  // With a new token it has built and applied the servers itself.
  if (tokensRefreshed) return
  // Sources whose refresh failed are not built, but their slugs stay among the wanted ones. With
  // "crm" and "mail" enabled and "mail" failing, "crm" is built and both are named as wanted.
  const working = sources.filter(({ config }) => !failed.includes(config.slug))
  const wantedSlugs = sources.map(({ config }) => config.slug)
  const { mcpCount, apiCount } = await applySourceServers(session, agent, working, wantedSlugs)
  sessionLog.info(`Applied ${mcpCount} MCP + ${apiCount} API sources to session ${session.id}`)
}
