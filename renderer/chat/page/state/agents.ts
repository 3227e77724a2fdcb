/*
 * Keeps one partner's list of runnable agents. Beginning subscribes to changes and loads once;
 * each change event then loads the whole list anew. A failed load is only logged, so the last list
 * stays on show.
 */
import type { RunnableAgent } from '../../../../common/partners/runnable-agent'
import { traceRunnableAgent } from '../../../shell/bridge/agent-trace'
import { aiBridge } from '../../../shell/bridge/ai-bridge'
import { getRunnableAgentApi } from '../../../shell/bridge/bridge'
import { LiveStore } from '../../../shell/stores/live-store'

/** The partner's agents, also when a conversation makes a new one. */
export class AgentsStore extends LiveStore<{ agents: RunnableAgent[] }> {
  constructor(private readonly wkpCode: string) {
    super({ agents: [] })
  }

  protected begin(life: AbortSignal) {
    const stop = getRunnableAgentApi().onChanged(() => {
      traceRunnableAgent('changed event received; refreshing workspace list', { wkpCode: this.wkpCode })
      void this.refresh()
    })
    // The subscription hands back its own stop function, which must run when the store's life
    // ends, or events would go on causing loads.
    life.addEventListener('abort', stop)
    void this.refresh()
  }

  refresh() {
    return this.takeLatest(
      'agents',
      aiBridge.listRunnableAgents(this.wkpCode),
      agents =>
        this.set(next => {
          next.agents = agents
        }),
      error => console.error('Failed to load runnable agents:', error),
    )
  }
}
