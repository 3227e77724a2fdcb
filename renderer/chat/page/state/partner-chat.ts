import { useAITaskStore } from '../../../conversation/store/task-store'
import { type ChatDraft, draftOf } from '../../composer/draft'
import { AgentRunsStore } from './agent-runs'
import { AgentSessions } from './agent-sessions'
import { AgentsStore } from './agents'
import { AppsStore } from './apps'
import { ConnectorsStore } from './connectors'
import { DeliveriesStore } from './deliveries'
import { followConversation } from './follow-conversation'
import { MaterialsStore } from './materials'
import type { ChatEntry } from './partner'
import { PartnerStore } from './partner'
import { PreviewsStore } from './previews'
import { SchedulesStore } from './schedules'
import { Sending } from './sending'
import { SkillsStore } from './skills'
import { ViewMarksStore } from './view-marks'

/**
 * All that the regions of the chat page share about one partner. Another partner gets another object, so nothing of one
 * can reach the other. Its conversations live in the task store, which outlives the page.
 */
export interface PartnerChat {
  wkpCode: string
  /** Begins to load and to follow; what it answers ends that. */
  start: () => () => void
  /** What stands in the composer. */
  draft: ChatDraft
  sending: Sending
  partner: PartnerStore
  agents: AgentsStore
  apps: AppsStore
  skills: SkillsStore
  schedules: SchedulesStore
  connectors: ConnectorsStore
  materials: MaterialsStore
  deliveries: DeliveriesStore
  previews: PreviewsStore
  agentSessions: AgentSessions
  /** Runs of agents in the open conversation. */
  runs: AgentRunsStore
  /** Which conversations the user has seen. */
  marks: ViewMarksStore
  openConversation: (taskId: string) => void
  /** Closes the open one; the next message begins another. */
  newConversation: () => void
}

export function createPartnerChat(wkpCode: string, entry: ChatEntry = {}): PartnerChat {
  const draft = draftOf(wkpCode)
  const partner = new PartnerStore(wkpCode, entry)
  const agents = new AgentsStore(wkpCode)
  const apps = new AppsStore(wkpCode, partner)
  const schedules = new SchedulesStore(wkpCode)
  const skills = new SkillsStore(wkpCode)
  const connectors = new ConnectorsStore(wkpCode, () => skills.refresh())
  const materials = new MaterialsStore(wkpCode)
  const previews = new PreviewsStore()
  const deliveries = new DeliveriesStore(() => previews.revealList())
  const sending = new Sending(wkpCode, draft, partner)
  const runs = new AgentRunsStore(wkpCode)
  const agentSessions = new AgentSessions(sending, agents, runs)
  const marks = new ViewMarksStore(wkpCode)
  const followed = { wkpCode, sending, partner, connectors, runs, marks, deliveries, previews }

  return {
    wkpCode,
    draft,
    sending,
    partner,
    agents,
    apps,
    skills,
    schedules,
    connectors,
    materials,
    deliveries,
    previews,
    agentSessions,
    runs,
    marks,
    start() {
      // What another page has left open.
      useAITaskStore.getState().clearCurrentTask()
      const ends: (() => void)[] = [
        followConversation(followed),
        ...[partner, agents, apps, deliveries, runs, marks].map(store => store.start()),
        // The main process answers in turn, so the long lists would hold up what the composer waits for.
        whenAwake(partner, () => ends.push(...[skills, schedules, connectors, materials].map(store => store.start()))),
      ]
      return () => {
        for (const end of ends) end()
      }
    },
    openConversation: taskId => void useAITaskStore.getState().loadTaskById(taskId, wkpCode),
    newConversation: () => useAITaskStore.getState().clearCurrentTask(),
  }
}

/** The returned function ends the waiting. */
function whenAwake(partner: PartnerStore, begin: () => void): () => void {
  const stop = partner.subscribe(() => {
    if (partner.state.isWaking) return
    stop()
    begin()
  })
  return stop
}
