/*
 * Turns agent runs into timeline items and sorts them by their start. Each run is first looked up
 * in a map shared by the whole module, and a new view is made only when its update stamp or its
 * title differs from the kept one. An unchanged run thus comes back as the same object, which code
 * comparing by identity can rely on.
 */
import type { AgentRun, RunnableAgent } from '../../../common/partners/runnable-agent'
import { summarizeToolContent } from './short-text'
import type { ConversationTimelineView } from './timeline-types'

const MAX_KEPT_VIEWS = 500

const STATUS: Record<AgentRun['status'], ConversationTimelineView['status']> = {
  queued: 'loading',
  running: 'loading',
  submitted: 'success',
  completed: 'success',
  failed: 'error',
  cancelled: 'error',
}

/** Runs are read anew each time, so their views are kept by id. */
const kept = new Map<string, { updatedAt: string; view: ConversationTimelineView }>()

/** The runs of a conversation as items of its timeline, in the order of their beginnings. */
export function buildAgentRunTrackerViews(
  agentRuns: readonly AgentRun[],
  runnableAgents: readonly Pick<RunnableAgent, 'slug' | 'manifest'>[] = [],
): ConversationTimelineView[] {
  const viewOf = (run: AgentRun): ConversationTimelineView => {
    const name = runnableAgents.find(({ slug }) => slug === run.runnableAgentSlug)?.manifest.name
    const title = name || run.runnableAgentSlug
    const known = kept.get(run.id)
    // The title is compared as well, because renaming an agent can change it while the run's
    // updatedAt stays the same.
    if (known?.updatedAt === run.updatedAt && known.view.title === title) return known.view
    const view = makeView(run, title)
    // This drops the views of all conversations at once, so unchanged runs get new objects on
    // their next build.
    if (kept.size >= MAX_KEPT_VIEWS) kept.clear()
    kept.set(run.id, { updatedAt: run.updatedAt, view })
    return view
  }
  return agentRuns.map(viewOf).sort((a, b) => a.time - b.time)
}

/**
 * An unreadable createdAt gives time 0, as NaN would upset the sort.
 */
function makeView(run: AgentRun, name: string): ConversationTimelineView {
  const { sessionId: _session, runnableAgentSlug: slug, ...agentRun } = run
  return {
    id: `agent-run:${run.id}`,
    kind: 'agent-run',
    timestamp: run.createdAt,
    time: Date.parse(run.createdAt) || 0,
    title: name,
    description: summarizeAgentRunInput(run.input),
    status: STATUS[run.status],
    agentRun: { ...agentRun, slug, name },
  }
}

function summarizeAgentRunInput(input: Record<string, unknown>): string {
  const { task } = input
  return summarizeToolContent(typeof task === 'string' && task.trim() ? task : JSON.stringify(input))
}
