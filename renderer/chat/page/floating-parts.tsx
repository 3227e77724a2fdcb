/*
 * Mounts the drawer and dialogs that lie over the page and ties each to the store that opens and
 * closes it. The run drawer and the source authorization dialog are split into separate chunks,
 * fetched in idle time or at their first use, whichever comes first. Both are left out until first
 * needed and then stay mounted, so that closing changes a prop and does not remove them.
 */
import { lazy, Suspense, useEffect, useState } from 'react'
import { useAITaskStore } from '../../conversation/store/task-store'
import { TaskEditModal } from '../../market/index'
import { usePageState } from '../../shell/stores/page-store'
import { AppRunDialog } from '../capabilities/app-run-dialog'
import { AppAuthorizationDialog } from '../dialogs/app-authorization-dialog'
import { ConnectorCatalogDialog } from '../dialogs/connector-catalog-dialog'
import { SkillMarketDialog } from '../dialogs/skill-market-dialog'
import type { PartnerChat } from './state/partner-chat'

/**
 * Shared by the idle fetch and the lazy component. Both import the same module, so a chunk fetched
 * early is not downloaded again on opening.
 */
const loadDrawer = () => import('../runs/run-detail-drawer')
const loadDialog = () => import('../dialogs/source-authorization-dialog')
/**
 * `lazy` expects a default export, while the module exports the component by name, hence the
 * wrapping.
 */
const RunDetailDrawer = lazy(async () => ({ default: (await loadDrawer()).RunnableAgentRunDetailDrawer }))
const AuthorizationDialog = lazy(async () => ({ default: (await loadDialog()).SourceAuthorizationDialog }))

/** What lies over the page. It is fetched when the page has nothing else to do. */
export function FloatingParts({ chat }: { chat: PartnerChat }) {
  useEffect(() => {
    const idle = requestIdleCallback(() => {
      // Opening it tries again.
      for (const load of [loadDrawer, loadDialog]) load().catch(() => {})
    })
    // Drops a fetch that hasn't begun if the page goes away first; imports already under way carry
    // on.
    return () => cancelIdleCallback(idle)
  }, [])
  // The boundary has no fallback, so nothing is drawn while a chunk loads. The other dialogs stay
  // outside it, or they would be hidden during that time too.
  return (
    <>
      <Suspense>
        <RunDetails chat={chat} />
        <Authorization chat={chat} />
      </Suspense>
      <AppRunDialog apps={chat.apps} />
      <AppAuthorizationDialog apps={chat.apps} />
      <SkillMarketDialog chat={chat} />
      <ConnectorCatalogDialog connectors={chat.connectors} />
      <TaskEditor chat={chat} />
    </>
  )
}

function RunDetails({ chat }: { chat: PartnerChat }) {
  const { runs, agents, agentSessions } = chat
  const open = usePageState(runs, state => state.agentRunDetailOpen)
  const run = usePageState(runs, state => state.selectedAgentRun)
  // Undefined while no run is selected or when the run's agent isn't in the list; the drawer gets
  // the run all the same.
  const agent = usePageState(agents, state => state.agents.find(({ slug }) => slug === run?.runnableAgentSlug))
  const sessionId = useAITaskStore(({ currentTask }) => currentTask?.sessionId)
  // Must come after the hooks above, which have to run on each render. Until the first opening the
  // lazy drawer isn't rendered, so this component doesn't ask for its chunk.
  if (useIsUnused(open)) return null
  return (
    <RunDetailDrawer
      open={open}
      run={run}
      agent={agent}
      sessionId={sessionId}
      onClose={() => runs.closeAgentRunDetail()}
      onRunCreated={created => runs.handleRunCreated(created)}
      onImproveAgent={(judged, known) => agentSessions.improveAgentFromRun(judged, known)}
    />
  )
}

function Authorization({ chat: { wkpCode, connectors } }: { chat: PartnerChat }) {
  const authorization = usePageState(connectors, state => state.authorization)
  // It still shows its source while it closes.
  const [shown, setShown] = useState(authorization)
  // Setting state during render makes React start over before it draws the children. The
  // comparison ends this after one round, and null is skipped so that the last source remains for
  // the closing dialog.
  if (authorization && authorization !== shown) setShown(authorization)
  if (!shown) return null
  const { source, requestId } = shown
  // The key joins source and request, so the same source asked for by another request gets a fresh
  // dialog without the earlier input. A request id also means that a credential is needed.
  return (
    <AuthorizationDialog
      key={`${source.config.slug}:${requestId}`}
      workspaceId={wkpCode}
      source={source}
      needsCredential={requestId !== undefined}
      open={authorization !== null}
      onClose={() => connectors.closeAuthorization(shown)}
      onConnected={() => connectors.loadWorkspaceConnectors()}
    />
  )
}

function TaskEditor({ chat: { wkpCode, schedules } }: { chat: PartnerChat }) {
  // Null means closed. The modal stays mounted either way and receives its data only while an
  // editor is set.
  const editor = usePageState(schedules, state => state.editor)
  return (
    <TaskEditModal
      open={editor !== null}
      initialData={editor?.data}
      presetWkpCode={wkpCode}
      disableWkpSelect
      onOk={record => schedules.save(record)}
      onCancel={() => schedules.closeEditor()}
    />
  )
}

/** True until it is opened for the first time. */
function useIsUnused(open: boolean): boolean {
  // Starts closed: unused. Opened: used, and it stays so after closing, which keeps the drawer
  // mounted from then on. Testing `open` in the result as well gives the right answer in the very
  // render that opens it.
  const [isUsed, setUsed] = useState(open)
  if (open && !isUsed) setUsed(true)
  return !isUsed && !open
}
