import { workspaceSession } from '../../../common/ipc/channels/partners'
import { forward, handleFamily } from '../../desktop/handle-family'
import type { WorkspaceSessionService } from '../../partners/profile/workspace-session-service'
import { toPageProfile } from './profile-secrets'

export function registerWorkspaceSessionIpc(service: WorkspaceSessionService): void {
  const {
    get,
    list,
    setLlmConnection,
    setSystemPromptAppend,
    setDigitalHumanTemplateRef,
    setDigitalHumanRoleProfile,
    setDigitalHumanOverrides,
    setKnowledgeSettings,
    addEnabledAgent,
    removeEnabledAgent,
    addEnabledSource,
    removeEnabledSource,
    upsertChannelConfig,
    removeChannelConfig,
    ...plain
  } = workspaceSession
  handleFamily(workspaceSession, {
    ...forward(plain, service),
    get: (_context, ...input) => toPageProfile(service.get(...input)),
    list: () => service.list().map(toPageProfile),
    setLlmConnection: (_context, ...input) => toPageProfile(service.setLlmConnection(...input)),
    setSystemPromptAppend: (_context, ...input) => toPageProfile(service.setSystemPromptAppend(...input)),
    setDigitalHumanTemplateRef: (_context, ...input) => toPageProfile(service.setDigitalHumanTemplateRef(...input)),
    setDigitalHumanRoleProfile: (_context, ...input) => toPageProfile(service.setDigitalHumanRoleProfile(...input)),
    setDigitalHumanOverrides: (_context, ...input) => toPageProfile(service.setDigitalHumanOverrides(...input)),
    setKnowledgeSettings: (_context, ...input) => toPageProfile(service.setKnowledgeSettings(...input)),
    addEnabledAgent: (_context, ...input) => toPageProfile(service.addEnabledAgent(...input)),
    removeEnabledAgent: (_context, ...input) => toPageProfile(service.removeEnabledAgent(...input)),
    addEnabledSource: (_context, ...input) => toPageProfile(service.addEnabledSource(...input)),
    removeEnabledSource: (_context, ...input) => toPageProfile(service.removeEnabledSource(...input)),
    upsertChannelConfig: (_context, ...input) => toPageProfile(service.upsertChannelConfig(...input)),
    removeChannelConfig: (_context, ...input) => toPageProfile(service.removeChannelConfig(...input)),
  })
}
