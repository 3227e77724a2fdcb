import type { AgentRun, RunnableAgent } from '../../../../common/partners/runnable-agent'
import { aiBridge } from '../../../shell/bridge/ai-bridge'
import { appToast } from '../../../shell/feedback/toast'
import { AGENT_CREATION_PROMPT, buildAgentEditPrompt, buildRunFeedback } from '../model/agent-prompts'
import type { AgentRunsStore } from './agent-runs'
import type { AgentsStore } from './agents'
import type { Sending } from './sending'

/** Conversations in which the partner makes, changes or runs one of its agents. */
export class AgentSessions {
  constructor(
    private readonly sending: Sending,
    private readonly agents: AgentsStore,
    private readonly runs: AgentRunsStore,
  ) {}

  openAgentCreationSession() {
    return this.sending.sendPrompt(AGENT_CREATION_PROMPT, '创建智能体')
  }

  openAgentEditSession({ slug, manifest }: RunnableAgent, improveInput?: string) {
    return this.sending.sendPrompt(buildAgentEditPrompt(slug, improveInput), `修改智能体：${manifest.name}`)
  }

  /** As a run, not as a mere message: only then is it recorded, and has the agent's sources switched on. */
  async runAgentInput({ slug, manifest }: RunnableAgent, input: Record<string, unknown>) {
    const task = await this.sending.startEmpty(`运行智能体：${manifest.name}`)
    if (task) this.runs.handleRunCreated(await aiBridge.runRunnableAgentInSession(task.sessionId, slug, input))
  }

  improveAgentFromRun(run: AgentRun, agent = this.find(run.runnableAgentSlug)) {
    if (!agent) return appToast.error('未找到要改进的智能体')
    this.runs.closeAgentRunDetail()
    void this.openAgentEditSession(agent, buildRunFeedback(run, agent.manifest.name))
  }

  private find(slug: string) {
    return this.agents.state.agents.find(agent => agent.slug === slug)
  }
}
