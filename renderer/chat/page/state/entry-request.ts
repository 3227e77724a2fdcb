import type { RunnableAgent } from '../../../../common/partners/runnable-agent'
import { pageGlobals } from '../../../shell/bridge/bridge'
import { failureText } from '../../../shell/feedback/error-text'
import { appToast } from '../../../shell/feedback/toast'
import type { PageStore } from '../../../shell/stores/page-store'
import type { EntryRequest } from '../model/entry-requests'
import type { PartnerChat } from './partner-chat'

/**
 * Does what the user came for, as soon as the page is ready for it. `onUsed` is called just before, so it is done once.
 * The returned function ends the waiting.
 */
export function handleEntryRequest(chat: PartnerChat, request: EntryRequest, onUsed: () => void): () => void {
  const waiting = new AbortController()
  const begin = async () => {
    await until(chat.partner, ({ isWaking }) => !isWaking, waiting.signal)
    const agent = 'slug' in request ? await findAgent(chat, request.slug, waiting.signal) : undefined
    if (waiting.signal.aborted) return
    onUsed()
    await act(chat, request, agent)
  }
  begin().catch(error => appToast.error(failureText(error, '开始任务失败')))
  return () => waiting.abort()
}

async function act({ wkpCode, agentSessions, sending }: PartnerChat, request: EntryRequest, agent?: RunnableAgent) {
  if (request.kind === 'create-agent') return agentSessions.openAgentCreationSession()
  if (request.kind === 'continue-task') {
    const tracked = await pageGlobals().workspaceTaskTrackingApi?.get(wkpCode, request.taskId)
    if (!tracked) throw new Error('要继续的任务不存在')
    return sending.handleContinueTrackedTask(tracked)
  }
  if (!agent) return
  if (request.kind === 'run-agent') return agentSessions.runAgentInput(agent, request.input)
  return agentSessions.openAgentEditSession(agent)
}

/** An agent that was made a moment ago may come a little later. */
async function findAgent({ agents }: PartnerChat, slug: string, signal: AbortSignal) {
  const find = () => agents.state.agents.find(agent => agent.slug === slug)
  await until(agents, () => find() !== undefined, signal)
  return find()
}

/** Resolves when the store's state fits, or the waiting is over. */
function until<S extends object>(store: PageStore<S>, fits: (state: S) => boolean, signal: AbortSignal): Promise<void> {
  return new Promise(resolve => {
    const look = () => {
      if (!signal.aborted && !fits(store.state)) return
      stop()
      resolve()
    }
    const stop = store.subscribe(look)
    signal.addEventListener('abort', look)
    look()
  })
}
