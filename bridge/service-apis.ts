/*
 * Builds the API objects that pages call, mostly by turning channel families into methods. Where a
 * page's signature differs from its channel's, a method written by hand follows the spread and
 * replaces the generated one, so the order inside each object matters. Calls go out through the
 * bound families, and pushes come in through subscribe or the shell's own on.
 */
import { ai, aiDialogs, connectors } from '../common/ipc/channels/ai'
import { desktopSettings } from '../common/ipc/channels/desktop-settings'
import { digitalHumanRuntime, digitalHumanTemplate } from '../common/ipc/channels/digital-human'
import { fileActions, files } from '../common/ipc/channels/files'
import {
  partnerChannels,
  partnerKnowledge,
  partnerMaterials,
  runnableAgent,
  taskTracking,
  workspaceSession,
} from '../common/ipc/channels/partners'
import { pushes } from '../common/ipc/channels/pushes'
import { workflows, workspaceBridge } from '../common/ipc/channels/workspace-bridge'
import { workspaceContent } from '../common/ipc/channels/workspace-content'
import type { Push } from '../common/ipc/contract'
import type {
  AiApi,
  DesktopSettingsApi,
  DigitalHumanRuntimeApi,
  DigitalHumanTemplateApi,
  RunnableAgentApi,
  WorkspaceContentApi,
  WorkspaceSessionApi,
  WorkspaceTaskTrackingApi,
} from '../common/ipc/window'
import { on } from '../platform/desktop-shell/bridge'
import { bindFamily } from './bind-family'

/**
 * Made in two steps: the push fixes the payload's type, the returned function takes the listener.
 * Whatever follows the payload in a push is cut off, and the caller gets back what on returns, to
 * end the subscription.
 */
const subscribe =
  <T>({ channel }: Push<[payload: T, ...more: unknown[]]>) =>
  (listener: (payload: T) => void) =>
    // The channel's own sender has typed the payload.
    on(channel, payload => listener(payload as T))

const appRuns = bindFamily(workspaceBridge)
/**
 * Only these two workflow methods are taken out, so aiApi does not offer the rest of the family.
 */
const { getWorkflowRun, listWorkflowRunsBySession } = bindFamily(workflows)
const attachments = bindFamily(files)
const content = bindFamily(workspaceContent)
const materials = bindFamily(partnerMaterials)

export const aiApi: AiApi = {
  ...bindFamily(ai),
  ...bindFamily(aiDialogs),
  ...bindFamily(connectors),
  ...bindFamily(fileActions),
  ...attachments,
  // The main process keeps the rest of the descriptor, and believes only that.
  storeAttachment: (sessionId, { id }) => attachments.storeAttachment(sessionId, id),
  getWorkflowRun,
  listWorkflowRunsBySession,
  // These three wrap the task id in an object and unwrap the reply. A reply without success
  // becomes null, so a page cannot tell the reason; a call that rejects still rejects.
  getAppRunStatus: taskId => appRuns.getAppRunStatus({ taskId }).then(reply => (reply.success ? reply.status : null)),
  getAppRunResult: taskId => appRuns.getAppRunResult({ taskId }).then(reply => (reply.success ? reply.result : null)),
  cancelAppRun: taskId => appRuns.cancelApp({ taskId }).then(reply => (reply.success ? reply.cancelled : null)),
  on,
}

export const runnableAgentApi: RunnableAgentApi = {
  ...bindFamily(runnableAgent),
  onChanged: subscribe(pushes.runnableAgentChanged),
}

export const workspaceSessionApi: WorkspaceSessionApi = {
  ...bindFamily(workspaceSession),
  ...bindFamily(partnerChannels),
  ...bindFamily(partnerKnowledge),
  ...materials,
  // The default turns an omitted input into an empty object, so the channel receives three
  // arguments either way.
  addMaterialFromArtifact: (wkpCode, artifactId, input = {}) =>
    materials.addMaterialFromArtifact(wkpCode, artifactId, input),
}

/**
 * Pages pass separate arguments here, while the channels of this family take one object. Each
 * method below therefore replaces its generated namesake.
 */
export const workspaceContentApi: WorkspaceContentApi = {
  ...content,
  listWorksets: sessionId => content.listWorksets({ sessionId }),
  openWorkset: (sessionId, worksetId) => content.openWorkset({ sessionId, worksetId }),
  // Without a limit the key is left out altogether: for 's1' and 'w1' the request is just those
  // two ids. The test is against undefined, so a limit of 0 would still be sent.
  getHistory: (sessionId, worksetId, maxRevisions) =>
    content.getHistory({ sessionId, worksetId, ...(maxRevisions !== undefined && { maxRevisions }) }),
  readFile: (sessionId, reference, mode) => content.readFile({ sessionId, reference, mode }),
  openFile: (sessionId, reference) => content.openFile({ sessionId, reference }),
  revealFile: (sessionId, reference) => content.revealFile({ sessionId, reference }),
  // Concerns one session, whereas onChanged below listens to the push channel as a whole and
  // filters nothing by session.
  watch: sessionId => content.watch({ sessionId }),
  unwatch: sessionId => content.unwatch({ sessionId }),
  onChanged: subscribe(pushes.workspaceContentChanged),
}

export const workspaceTaskTrackingApi: WorkspaceTaskTrackingApi = {
  ...bindFamily(taskTracking),
  onChanged: subscribe(pushes.workspaceTaskTrackingChanged),
}

/**
 * Needs nothing beyond its family: no push and no changed signature.
 */
export const digitalHumanTemplateApi: DigitalHumanTemplateApi = bindFamily(digitalHumanTemplate)

export const digitalHumanRuntimeApi: DigitalHumanRuntimeApi = {
  ...bindFamily(digitalHumanRuntime),
  onChanged: subscribe(pushes.digitalHumanRuntimeChanged),
}

export const desktopSettingsApi: DesktopSettingsApi = {
  ...bindFamily(desktopSettings),
  // Answered in the page at once, without a channel, so it returns a plain value and no promise.
  getRuntimeEnvironment: () => 'desktop',
  onDefaultPermissionsChanged: subscribe(pushes.defaultPermissionsChanged),
}
