import { ai, aiDialogs, connectors } from '../common/ipc/channels/ai'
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
import type { Push } from '../common/ipc/contract'
import type {
  AiApi,
  DigitalHumanRuntimeApi,
  DigitalHumanTemplateApi,
  RunnableAgentApi,
  WorkspaceSessionApi,
  WorkspaceTaskTrackingApi,
} from '../common/ipc/window'
import { on } from '../platform/desktop-shell/bridge'
import { bindFamily } from './bind-family'

const subscribe =
  <T>({ channel }: Push<[payload: T]>) =>
  (listener: (payload: T) => void) =>
    // The channel's own sender has typed the payload.
    on(channel, payload => listener(payload as T))

const attachments = bindFamily(files)
const materials = bindFamily(partnerMaterials)

export const aiApi: AiApi = {
  ...bindFamily(ai),
  ...bindFamily(aiDialogs),
  ...bindFamily(connectors),
  ...bindFamily(fileActions),
  ...attachments,
  // The main process keeps the rest of the descriptor, and believes only that.
  storeAttachment: (sessionId, { id }) => attachments.storeAttachment(sessionId, id),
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
  addMaterialFromArtifact: (wkpCode, artifactId, input = {}) =>
    materials.addMaterialFromArtifact(wkpCode, artifactId, input),
}

export const workspaceTaskTrackingApi: WorkspaceTaskTrackingApi = {
  ...bindFamily(taskTracking),
  onChanged: subscribe(pushes.workspaceTaskTrackingChanged),
}

export const digitalHumanTemplateApi: DigitalHumanTemplateApi = bindFamily(digitalHumanTemplate)

export const digitalHumanRuntimeApi: DigitalHumanRuntimeApi = {
  ...bindFamily(digitalHumanRuntime),
  onChanged: subscribe(pushes.digitalHumanRuntimeChanged),
}
