/*
 * Holds the agents for the library page, each joined with the partners that have it enabled and
 * the apps it works with. A load refreshes the workspace store, then reads bindings and agents
 * side by side and merges them. Loads run at the start, on each change event, after enabling and
 * on retry, while a deletion just takes the agent out of the state. readBindings also stands
 * alone, for callers that need the bindings of the moment.
 */
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import { traceRunnableAgent } from '../../shell/bridge/agent-trace'
import { aiBridge } from '../../shell/bridge/ai-bridge'
import { getRunnableAgentApi, getWorkspaceSessionApi } from '../../shell/bridge/bridge'
import { confirm } from '../../shell/feedback/confirm'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { LiveStore } from '../../shell/stores/live-store'
import { type WorkspaceItem, workSpaceStore } from '../../shell/stores/workspace-store'
import { getRunnableAgentRelatedApps, type RunnableAgentRelatedApp } from './related-apps'

export interface RunnableAgentLibraryItem extends RunnableAgent {
  /** The partners in which it is enabled, in the order of their list. */
  boundWorkspaceCodes: string[]
  relatedApps: RunnableAgentRelatedApp[]
}

interface AgentLibraryState {
  agents: RunnableAgentLibraryItem[]
  loading: boolean
  error: string
}

const trace = (message: string, payload?: unknown) => traceRunnableAgent(message, payload, 'runnable-agent-library')

/** Every agent of this machine, with the partners that may use it. */
export class AgentLibrary extends LiveStore<AgentLibraryState> {
  constructor() {
    // Loading starts out true, so the page doesn't claim an empty library before the first answer.
    super({ agents: [], loading: true, error: '' })
  }

  protected begin(life: AbortSignal) {
    void this.loadAgents()
    const stop = getRunnableAgentApi().onChanged(() => {
      trace('changed event received; reloading library')
      void this.loadAgents()
    })
    // Ends the subscription along with this life of the store; otherwise events would go on
    // triggering loads.
    life.addEventListener('abort', stop)
  }

  /**
   * An arrow property, because the page passes it on unbound as a retry handler.
   */
  readonly loadAgents = () => {
    // The previous agents stay in the state, during a reload as well as after a failed one.
    this.set(next => Object.assign(next, { loading: true, error: '' }))
    return this.takeLatest(
      'agents',
      readLibrary(),
      agents => this.set(next => Object.assign(next, { agents, loading: false })),
      error => {
        console.error('Failed to load runnable agents:', error)
        this.set(next => Object.assign(next, { loading: false, error: failureText(error, '获取智能体列表失败') }))
      },
    )
  }

  /**
   * Resolves as soon as the partner has the agent, without waiting for the reload. If the call
   * fails, the error goes to the caller and nothing is reloaded.
   */
  async enable(slug: string, wkpCode: string) {
    await getWorkspaceSessionApi().addEnabledAgent(wkpCode, slug)
    void this.loadAgents()
  }

  confirmDeleteAgent({ slug, manifest }: RunnableAgent) {
    return confirm({
      title: `删除「${manifest.name}」？`,
      description: '删除后不会影响已有会话消息，但不能再从聊天或自动化中调用这个智能体。',
      confirmLabel: '删除智能体',
      intent: 'destructive',
      onConfirm: async () => {
        // A false answer means that nothing was deleted, so the list stays as it is.
        if (!(await aiBridge.deleteRunnableAgent(slug))) return appToast.warning('未删除：没有找到对应智能体')
        this.set(next => Object.assign(next, { agents: this.state.agents.filter(agent => agent.slug !== slug) }))
        appToast.success('已删除智能体')
      },
    })
  }
}

/** Asks every partner, and answers in which of them an agent is enabled. One that can't be read counts as without agents. */
export async function readBindings(
  partners: readonly Pick<WorkspaceItem, 'wkpCode'>[],
): Promise<(slug: string) => string[]> {
  const api = getWorkspaceSessionApi()
  const enabled = await Promise.all(
    partners.map(async ({ wkpCode }) => {
      const profile = await api.get(wkpCode).catch(() => undefined)
      return { wkpCode, slugs: profile?.enabledAgentSlugs ?? [] }
    }),
  )
  // Promise.all keeps the order of `partners`, and so does the result: with A, B and C asked and
  // the slug enabled in C and A, it is [A, C].
  return slug => enabled.filter(({ slugs }) => slugs.includes(slug)).map(({ wkpCode }) => wkpCode)
}

async function readLibrary(): Promise<RunnableAgentLibraryItem[]> {
  trace('load agents start', { workspaceCount: workSpaceStore.state.workspaceItems.length })
  // Has to come before the state is read below, or the bindings would be asked for an outdated
  // list of partners.
  await workSpaceStore.ensureFresh()
  const { workspaceItems, appItems } = workSpaceStore.state
  // An unreadable partner doesn't fail this, but a failure to list the agents rejects the whole
  // load and ends up as the store's error.
  const [partnersOf, agents] = await Promise.all([readBindings(workspaceItems), aiBridge.listRunnableAgents()])
  trace('load agents complete', { count: agents.length, slugs: agents.map(({ slug }) => slug) })
  // The sort compares `updatedAt` as text in descending order, which puts the latest first when
  // the timestamps share one sortable format.
  return agents
    .map(agent => ({
      ...agent,
      boundWorkspaceCodes: partnersOf(agent.slug),
      relatedApps: getRunnableAgentRelatedApps(agent, appItems),
    }))
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
}
