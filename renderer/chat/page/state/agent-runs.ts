import type { AgentRun } from '../../../../common/partners/runnable-agent'
import { useAITaskStore } from '../../../conversation/store/task-store'
import { aiBridge } from '../../../shell/bridge/ai-bridge'
import { failureText } from '../../../shell/feedback/error-text'
import { appToast } from '../../../shell/feedback/toast'
import { LiveStore } from '../../../shell/stores/live-store'

const POLL_MS = 1500

interface AgentRunsState {
  agentRuns: AgentRun[]
  /** The one in the drawer; it stays there while the drawer closes. */
  selectedAgentRun: AgentRun | null
  agentRunDetailOpen: boolean
}

const isAgentRunTerminalStatus = (status: string): boolean => /^(completed|failed|cancelled)$/.test(status)

/** What agents have done in the open conversation. Nothing tells of a run's end, so it is asked for until then. */
export class AgentRunsStore extends LiveStore<AgentRunsState> {
  private sessionId: string | undefined
  private poll?: ReturnType<typeof setTimeout>

  constructor(private readonly wkpCode: string) {
    super({ agentRuns: [], selectedAgentRun: null, agentRunDetailOpen: false })
  }

  protected begin(life: AbortSignal) {
    life.addEventListener('abort', () => clearTimeout(this.poll))
  }

  /** Reads the runs of this conversation from now on; call it again when the conversation has changed. */
  follow(sessionId: string | undefined) {
    if (sessionId !== this.sessionId) this.show([])
    this.sessionId = sessionId
    if (sessionId) void this.read(sessionId, 'Failed to load runnable agent runs:')
  }

  async openAgentRunDetail(runId: string) {
    this.set(next => {
      next.selectedAgentRun = this.state.agentRuns.find(({ id }) => id === runId) ?? null
      next.agentRunDetailOpen = true
    })
    await this.takeLatest(
      'detail',
      aiBridge.getAgentRun(runId),
      run => {
        if (!run) return
        this.set(next => {
          next.selectedAgentRun = run
        })
        this.putFirst(run)
      },
      error => appToast.error(failureText(error, String(error))),
    )
  }

  closeAgentRunDetail() {
    this.set(next => {
      next.agentRunDetailOpen = false
    })
  }

  /** A run was started from the drawer; its messages stand in the conversation. */
  handleRunCreated(run: AgentRun) {
    this.putFirst(run)
    const { currentTask, loadTaskById } = useAITaskStore.getState()
    if (currentTask && currentTask.sessionId === run.sessionId) void loadTaskById(currentTask.id, this.wkpCode)
  }

  private putFirst(run: AgentRun) {
    if (run.sessionId !== this.sessionId) return
    this.show([run, ...this.state.agentRuns.filter(({ id }) => id !== run.id)])
  }

  private read(sessionId: string, failure: string) {
    return this.takeLatest(
      'runs',
      aiBridge.listAgentRunsBySession(sessionId),
      runs => {
        if (sessionId === this.sessionId) this.show(runs)
      },
      error => console.error(failure, error),
    )
  }

  private show(runs: AgentRun[]) {
    // The timeline is built anew for another list.
    if (!isSameList(runs, this.state.agentRuns)) {
      this.set(next => {
        next.agentRuns = runs
      })
    }
    clearTimeout(this.poll)
    const { sessionId } = this
    if (!sessionId || runs.every(({ status }) => isAgentRunTerminalStatus(status))) return
    this.poll = setTimeout(() => void this.read(sessionId, 'Failed to poll runnable agent runs:'), POLL_MS)
  }
}

const isSameList = (runs: readonly AgentRun[], others: readonly AgentRun[]): boolean =>
  runs.length === others.length &&
  runs.every(({ id, updatedAt }, place) => id === others[place]?.id && updatedAt === others[place].updatedAt)
