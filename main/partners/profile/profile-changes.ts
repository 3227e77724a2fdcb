/*
 * Passes reads and changes of single profile fields to the storage, each change as a partial
 * update that names only its own field. Most of the logic lies in the knowledge settings, which
 * are normalized, checked and given back their stored token before they are saved. Deleting a
 * profile also announces a channel change, because the partner's channels are part of its profile.
 */
import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../../../common/digital-humans/role-template'
import type { EventEmitter } from '../../../common/event-emitter'
import type {
  CloudParsingSettings,
  WorkspaceKnowledgeSettings,
  WorkspaceSessionProfile,
} from '../../../common/partners/profile'
import { STORED_SECRET_PLACEHOLDER } from '../../../common/partners/stored-secret'
import { normalizeWorkspaceKnowledgeSettings, validateMineruApiEndpoint } from '../../knowledge/cloud-parsing-settings'
import { log } from '../../logging/product-log'
import type { BusinessWorkspaces } from './business-workspaces'
import { CHANNEL_CONFIG_CHANGED } from './partner-channels'
import type { WorkspaceSessionStorage } from './workspace-session-storage'

/** Reads and changes what stands in a partner's profile alone. */
export class ProfileChanges {
  constructor(
    private readonly storage: WorkspaceSessionStorage,
    private readonly workspaces: BusinessWorkspaces,
    private readonly events: EventEmitter,
  ) {}

  get(wkpCode: string): WorkspaceSessionProfile {
    return this.storage.get(wkpCode)
  }

  /** The profile of every business workspace, in their order. */
  list(): WorkspaceSessionProfile[] {
    // Nothing is caught here, so one profile that fails to load makes the whole list fail.
    return this.workspaces.listWorkspaces().map(({ wkpCode }) => this.storage.get(wkpCode))
  }

  setLlmConnection(wkpCode: string, slug: string | null): WorkspaceSessionProfile {
    // The slug is trimmed, and a blank one counts as none: both null and two spaces are stored as
    // null.
    return this.storage.upsert(wkpCode, { llmConnectionSlug: slug?.trim() || null })
  }

  setSystemPromptAppend(wkpCode: string, text: string): WorkspaceSessionProfile {
    // Stored as given, without trimming; an empty text clears the addition.
    return this.storage.upsert(wkpCode, { systemPromptAppend: text })
  }

  setDigitalHumanTemplateRef(wkpCode: string, templateRef: DigitalHumanTemplateRef | null): WorkspaceSessionProfile {
    return this.storage.upsert(wkpCode, { digitalHumanTemplateRef: templateRef })
  }

  setDigitalHumanRoleProfile(wkpCode: string, role: DigitalHumanRoleProfile | null): WorkspaceSessionProfile {
    const profile = this.storage.upsert(wkpCode, { digitalHumanRoleProfile: role })
    log.info('[workspace-session] digital human role profile saved', {
      wkpCode,
      hasRoleProfile: role !== null,
      title: role?.title,
    })
    return profile
  }

  setDigitalHumanOverrides(wkpCode: string, overrides: Record<string, unknown>): WorkspaceSessionProfile {
    return this.storage.upsert(wkpCode, { digitalHumanOverrides: overrides })
  }

  setKnowledgeSettings(wkpCode: string, settings: WorkspaceKnowledgeSettings): WorkspaceSessionProfile {
    // Normalizing comes first, so the check sees settings in their regular form. If the check
    // throws, nothing has been saved.
    const cloudParsing = checkCloudParsing(normalizeWorkspaceKnowledgeSettings(settings).cloudParsing)
    // The placeholder stands for "keep the token that is stored". It has to be replaced before the
    // save, or the placeholder itself would become the token. Any other value, an empty one
    // included, goes on to the storage as the new token.
    if (cloudParsing.accessToken === STORED_SECRET_PLACEHOLDER) {
      cloudParsing.accessToken = this.storage.get(wkpCode).knowledgeSettings.cloudParsing.accessToken
    }
    const profile = this.storage.upsert(wkpCode, { knowledgeSettings: { cloudParsing } })
    const { enabled, provider, endpoint } = cloudParsing
    // Holds only whether there is an endpoint, and leaves the token out, because these facts go
    // into the log.
    const facts = { wkpCode, enabled, provider, hasEndpoint: endpoint !== '' }
    log.info('[workspace-session] knowledge settings saved', facts)
    log.info('[digital-human:knowledge] settings-save', facts)
    return profile
  }

  readContextFile(wkpCode: string): string {
    return this.storage.readContextFile(wkpCode)
  }

  writeContextFile(wkpCode: string, content: string): void {
    this.storage.writeContextFile(wkpCode, content)
  }

  getWorkspacePath(wkpCode: string): string {
    return this.storage.getWorkspaceDir(wkpCode)
  }

  delete(wkpCode: string): void {
    this.storage.delete(wkpCode)
    // Emitted after the deletion, so a listener that reads the channels in response doesn't find
    // the state from before it.
    this.events.emit(CHANNEL_CONFIG_CHANGED, wkpCode)
  }
}

/** Parsing that is switched off may hold anything: it is checked when somebody switches it on. */
function checkCloudParsing(settings: CloudParsingSettings): CloudParsingSettings {
  const { enabled, provider, endpoint } = settings
  // Returns before the provider is looked at: "document-ai" can be saved while parsing is off and
  // throws once it is on.
  if (!enabled) return settings
  if (provider === 'document-ai') throw new Error('该云解析服务暂未开放')
  // An empty endpoint skips the validation and stays empty. Otherwise the validator's return value
  // is saved, not the text that came in.
  return { ...settings, endpoint: endpoint && validateMineruApiEndpoint(endpoint) }
}
