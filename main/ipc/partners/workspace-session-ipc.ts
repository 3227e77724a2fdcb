/*
 * Spreads one family of page requests over the parts of the partner service. Whatever returns a
 * profile passes through toPageProfile on its way out, so secrets are replaced in replies to reads
 * and writes alike. The other requests return their part's answer as it is.
 */
import { workspaceSession } from '../../../common/ipc/channels/partners'
import { handleFamily } from '../../desktop/handle-family'
import type { WorkspaceSessionService } from '../../partners/profile/workspace-session-service'
import { toPageProfile } from './profile-secrets'

export function registerWorkspaceSessionIpc(partners: WorkspaceSessionService): void {
  const { profiles, agents, scopes, channels, context, policy, agentWorkspace, python } = partners
  handleFamily(workspaceSession, {
    // toPageProfile needs the profile itself, so it fits only calls that return one synchronously.
    // A call that came to return a promise would have to be awaited first.
    get: (_, code) => toPageProfile(profiles.get(code)),
    list: () => profiles.list().map(toPageProfile),
    setLlmConnection: (_, code, slug) => toPageProfile(profiles.setLlmConnection(code, slug)),
    setSystemPromptAppend: (_, code, text) => toPageProfile(profiles.setSystemPromptAppend(code, text)),
    setDigitalHumanTemplateRef: (_, code, ref) => toPageProfile(profiles.setDigitalHumanTemplateRef(code, ref)),
    setDigitalHumanRoleProfile: (_, code, role) => toPageProfile(profiles.setDigitalHumanRoleProfile(code, role)),
    setDigitalHumanOverrides: (_, code, changes) => toPageProfile(profiles.setDigitalHumanOverrides(code, changes)),
    // The settings may still hold the placeholder that the page was given. They go on unchanged,
    // because the placeholder is turned back into the secret when the profile is saved, not here.
    setKnowledgeSettings: (_, code, settings) => toPageProfile(profiles.setKnowledgeSettings(code, settings)),
    addEnabledAgent: (_, code, slug) => toPageProfile(agents.addEnabledAgent(code, slug)),
    removeEnabledAgent: (_, code, slug) => toPageProfile(agents.removeEnabledAgent(code, slug)),
    addEnabledSource: (_, code, slug) => toPageProfile(scopes.addEnabledSource(code, slug)),
    removeEnabledSource: (_, code, slug) => toPageProfile(scopes.removeEnabledSource(code, slug)),
    upsertChannelConfig: (_, code, channel) => toPageProfile(channels.upsertChannelConfig(code, channel)),
    removeChannelConfig: (_, code, channelType) => toPageProfile(channels.removeChannelConfig(code, channelType)),
    // From here on, replies are not filtered. A request added below that returns a profile, or a
    // part of one with secrets, must go through toPageProfile like those above.
    listAvailableAgents: (_, code) => agents.listAvailableAgents(code),

    getWorkspaceContext: (_, code) => context.getWorkspaceContext(code),
    getWorkspacePath: (_, code) => profiles.getWorkspacePath(code),
    getSystemPromptAppend: (_, code, extra) => policy.getSystemPromptAppend(code, extra),
    getRuntimePolicy: (_, code, extra) => policy.getRuntimePolicy(code, extra),
    ensureSessionWorkspace: (_, code) => agentWorkspace.ensureSessionWorkspace(code),
    findSessionWorkspace: (_, code) => agentWorkspace.findSessionWorkspace(code),
    readContextFile: (_, code) => profiles.readContextFile(code),
    writeContextFile: (_, code, content) => profiles.writeContextFile(code, content),
    getPythonRuntimeStatus: (_, code) => python.getPythonRuntimeStatus(code),
    ensurePythonRuntime: (_, code) => python.ensurePythonRuntime(code),
  })
}
