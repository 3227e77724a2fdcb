/*
 * Lets pages check, read, change and run agents, and tells all windows about changes. Handlers
 * return the service's answer to the asking page, while news of a change takes a separate path
 * from the service's change event to a push. Writes and runs leave a trace in the debug log.
 */
import { runnableAgent } from '../../../common/ipc/channels/partners'
import { pushes } from '../../../common/ipc/channels/pushes'
import { handleFamily, sessionGuard } from '../../desktop/handle-family'
import { pushToWindows } from '../../desktop/push'
import { createLogger } from '../../logging/debug-logger'
import { shortLogHash } from '../../logging/log-hash'
import type { RunnableAgentService } from '../../partners/agents/runnable-agent-service'

const trace = createLogger('runnable-agent-ipc')

export function registerRunnableAgentIpc(service: RunnableAgentService): void {
  // Pushing from the event and not from the handlers covers each change that the service reports,
  // whoever caused it. A delete that finds nothing causes no push.
  service.onChange(change => {
    trace.info('broadcast changed', { action: change.action, slug: change.slug })
    pushToWindows(pushes.runnableAgentChanged, change)
  })
  handleFamily(runnableAgent, {
    validate: (_, manifest, skill) => service.validate(manifest, skill),
    validateManifest: (_, manifest) => service.validateManifest(manifest),
    validateSkill: (_, skill) => service.validateSkill(skill),
    listRunsBySession: (_, sessionId) => service.listRunsBySession(sessionId),
    getRun(_context, runId) {
      const run = service.getRun(runId)
      // Only the run itself tells its session, so it is read first and the guard is asked before
      // it is returned. If the guard throws, the page gets no run. A missing run skips the guard.
      if (run) sessionGuard.reach()(run.sessionId)
      return run
    },
    // An empty root counts as no root and leads to the list across workspaces. The same rule holds
    // for getAgent and deleteAgent.
    listAgents: (_context, root) => (root ? service.listAgentsForWorkspace(root) : service.listAgents()),
    getAgent: (_context, slug, root) => (root ? service.getAgentForWorkspace(root, slug) : service.getAgent(slug)),
    readAgent: (_context, root, slug) => service.readAgentStrict(root, slug),
    createAgent(_context, root, input) {
      // The log gets a hash in place of the folder path, which still lets entries about one
      // workspace be matched.
      const place = { slug: input.manifest.slug, workspaceRootHash: shortLogHash(root) }
      trace.info('ipc create received', place)
      const saved = service.createAgent(root, input)
      trace.info('ipc create complete', { slug: saved.agent.slug, version: saved.version.version })
      return saved
    },
    updateAgent(_context, root, input) {
      trace.info('ipc update received', { slug: input.slug, workspaceRootHash: shortLogHash(root) })
      const saved = service.updateAgent(root, input)
      trace.info('ipc update complete', { slug: saved.agent.slug, version: saved.version.version })
      return saved
    },
    deleteAgent(_context, slug, root) {
      trace.info('ipc delete received', { slug, workspaceRootHash: shortLogHash(root) })
      // The page sends the slug first, but the workspace variant takes the root first. Both are
      // strings, so the compiler would not notice a swap.
      const deleted = root ? service.deleteAgentForWorkspace(root, slug) : service.deleteAgent(slug)
      trace.info('ipc delete complete', { slug, deleted })
      return deleted
    },
    runInSession(_context, sessionId, slug, input) {
      // Only the names of the inputs are logged, not their values.
      trace.info('ipc run-in-session received', { sessionId, slug, inputKeys: Object.keys(input) })
      return service.runAgentInSession(sessionId, slug, input)
    },
  })
}
