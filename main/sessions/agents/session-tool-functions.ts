/*
 * Builds the functions through which the tools of one session reach the application. They close
 * over that session and read its state and the workspace's config when they are called, so a
 * change made after their creation still counts. Those that take a target id resolve it through
 * findNeighbour, which keeps them inside the session's workspace; the list is limited to that
 * workspace as well. Labels and statuses are resolved separately from being set, and the setters
 * pass on what they get.
 */
import { loadLabelConfig } from '../../config/metadata/label-config'
import { flattenLabels } from '../../config/metadata/label-tree'
import { loadStatusConfig } from '../../config/metadata/status-config'
import { loadWorkspaceConfig } from '../../config/workspace-config'
import type {
  SessionInfo,
  SessionListOptions,
  SessionListPage,
  SessionScopedToolCallbacks,
} from '../../tools/session-server/session-tool-callbacks'
import { writeRuntimeAuditEvent } from '../events/runtime-audit'
import type { ManagedSession } from '../records/managed-session'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import type { AgentServices } from './agent-services'

const DEFAULT_STATUS = 'todo'
const DEFAULT_PAGE_SIZE = 20
const MAX_PAGE_SIZE = 100

/** What the session's tools can do with this session, and with the others of its workspace. */
export function createSessionToolFunctions(
  services: AgentServices,
  session: ManagedSession,
): SessionScopedToolCallbacks {
  const { contentRun, turnState, sendMessage, userInput, preferences, edits, attachments } = services
  const { id: sessionId, workspace } = session
  // A function instead of a value, so that each operation on files gets the context of its own
  // moment.
  const fileContext = () => contentRun.fileResourceRuntimeContext(session)
  return {
    getExecutionPermissionStateFn: () => ({
      permissionMode: session.permissionMode ?? 'safe',
      filePermissionMode: loadWorkspaceConfig(workspace.rootPath)?.defaults.filePermissionMode ?? 'default',
    }),
    // The operation is spread last and wins over the context where both have a field. The first
    // output names the run that the current turn is then tied to; with no outputs the turn keeps
    // the run it had.
    async applyExecutionOutputsFn(operation) {
      const outputs = await sessionRuntimeHooks().applyExecutionOutputs({ ...fileContext(), ...operation })
      const currentContentExecutionRunId = outputs[0]?.rootExecutionRunId
      if (currentContentExecutionRunId) turnState.setCurrentTurn(session, { currentContentExecutionRunId })
      return outputs
    },
    writeExecutionAuditFn: (event, details) => writeRuntimeAuditEvent(event, { sessionId, details }),
    fileResourceListFn: () => sessionRuntimeHooks().listFileResources(fileContext()),
    fileResourceInspectFn: ({ resourceId }) =>
      sessionRuntimeHooks().inspectFileResource({ ...fileContext(), resourceId }),
    fileResourceQueryNativeTextFn: query =>
      sessionRuntimeHooks().queryFileResourceNativeText({ ...fileContext(), ...query }),

    requestUserInputFn: request => userInput.requestUserInput(sessionId, request),
    // The target is resolved before anything changes, so an id that can't be reached throws and no
    // label is touched.
    setSessionLabelsFn: (targetId, labels) =>
      preferences.setSessionLabels(requireNeighbour(services, session, targetId).id, labels),
    setSessionStatusFn: (targetId, status) =>
      edits.setSessionStatus(requireNeighbour(services, session, targetId).id, status),
    // A question about an unknown session is answered with null, where the functions that change
    // or write to one throw.
    getSessionInfoFn(targetId) {
      const target = findNeighbour(services, session, targetId)
      return target ? describeSession(target) : null
    },
    listSessionsFn: options => listSessions(services, session, options),
    resolveLabelsFn: labels => resolveLabels(workspace.rootPath, labels),
    resolveStatusFn: status => resolveStatus(workspace.rootPath, status),
    // The files are stored with the target, not with the sender, and before the message that
    // refers to them goes out. The tool call lasts until sendMessage settles, and gets its error.
    async sendAgentMessageFn(targetId, text, files) {
      const target = requireNeighbour(services, session, targetId)
      await sendMessage(target.id, text, await attachments.storeToolAttachments(target, files))
    },
  }
}

/** Sessions of other workspaces are none of the agent's business. */
function findNeighbour(
  { registry }: AgentServices,
  session: ManagedSession,
  targetId: string | undefined,
): ManagedSession | undefined {
  // No id means the session itself. An id from another workspace gives the same undefined as one
  // that doesn't exist, so the agent can't tell the two apart.
  const target = targetId === undefined ? session : registry.load(targetId)
  return target?.workspace.id === session.workspace.id ? target : undefined
}

function requireNeighbour(services: AgentServices, session: ManagedSession, targetId?: string): ManagedSession {
  const target = findNeighbour(services, session, targetId)
  if (!target) throw new Error(`Target session not found: ${targetId}`)
  return target
}

const describeSession = (session: ManagedSession): SessionInfo => ({
  ...summaryOf(session),
  permissionMode: session.permissionMode ?? 'allow-all',
  workingDirectory: session.workingDirectory,
  llmConnection: session.llmConnection,
  model: session.model,
  isActive: session.agent !== null,
})

/**
 * The few fields that listing and sorting need, so both work without the rest of a session.
 */
type Listed = Pick<ManagedSession, 'id' | 'name' | 'labels' | 'sessionStatus' | 'createdAt'>

const summaryOf = ({ id, name, labels, sessionStatus, createdAt }: Listed): SessionListPage['sessions'][number] => ({
  id,
  name: name ?? id,
  labels: labels ?? [],
  status: sessionStatus ?? DEFAULT_STATUS,
  createdAt: createdAt ?? 0,
})

function listSessions(
  { registry }: AgentServices,
  { workspace }: ManagedSession,
  { status, label, search, sortBy = 'recent', limit = DEFAULT_PAGE_SIZE, offset = 0 }: SessionListOptions,
): SessionListPage {
  const searched = search?.toLowerCase()
  const found = registry
    .getSessions(workspace.id)
    .filter(session => !status || (session.sessionStatus ?? DEFAULT_STATUS) === status)
    .filter(session => !label || session.labels?.includes(label))
    .filter(session => !searched || session.name?.toLowerCase().includes(searched))
    .toSorted(ORDERS[sortBy])
  // The limit is capped at 100: offset 40 with limit 500 gives the entries 40 to 139. The total
  // counts all matches before the cut, so the agent can see whether to ask for another page.
  const sessions = found.slice(offset, offset + Math.min(limit, MAX_PAGE_SIZE)).map(summaryOf)
  return { total: found.length, returned: sessions.length, sessions }
}

/**
 * 'recent' puts the newest creation first, and sessions without a time last, because they count as
 * 0.
 */
const ORDERS: Record<NonNullable<SessionListOptions['sortBy']>, (a: Listed, b: Listed) => number> = {
  recent: (a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0),
  name: (a, b) => (a.name ?? '').localeCompare(b.name ?? ''),
  status: (a, b) => (a.sessionStatus ?? '').localeCompare(b.sessionStatus ?? ''),
}

function resolveLabels(workspaceRootPath: string, inputs: readonly string[]) {
  const labels = flattenLabels(loadLabelConfig(workspaceRootPath).labels)
  // An exact id goes before a name in any case, so a label can't be hidden by another one that is
  // named like its id.
  const find = (input: string) =>
    labels.find(({ id }) => id === input) ?? labels.find(({ name }) => name.toLowerCase() === input.toLowerCase())
  // An input without a match adds nothing to the resolved ids and comes back as unknown. Two
  // inputs that mean the same label give its id twice.
  return {
    resolved: inputs.flatMap(input => find(input)?.id ?? []),
    unknown: inputs.filter(input => !find(input)),
    available: labels.map(({ id }) => id),
  }
}

function resolveStatus(workspaceRootPath: string, input: string) {
  const { statuses } = loadStatusConfig(workspaceRootPath)
  const status =
    statuses.find(({ id }) => id === input) ?? statuses.find(({ label }) => label.toLowerCase() === input.toLowerCase())
  // Null together with the available ids lets the caller name the valid choices.
  return { resolved: status?.id ?? null, available: statuses.map(({ id }) => id) }
}
