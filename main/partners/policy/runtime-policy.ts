/*
 * Works out the prompts, sources, agents, skills, apps and features with which a partner's session
 * starts. getRuntimePolicy collects the extra sections, looks for a role in the partner's folder
 * and builds the policy from it or, without one, from the profile. A missing folder counts as
 * having no role, while a role that cannot be read stops the call. Policies aren't kept here, so a
 * stored change shows in the next call.
 */
import type { DigitalHumanRoleProfile } from '../../../common/digital-humans/role-template'
import { errorText } from '../../../common/error-text'
import { isMaterialLibraryOn } from '../../../common/partners/material-switch'
import type { SessionRuntimePolicy } from '../../../common/partners/runtime-policy'
import { uniqueStrings } from '../../../common/unique-strings'
import { DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET } from '../../config/sessions/session-fields'
import { promptContentHash, readPromptAsset } from '../../digital-humans/prompt-assets'
import { listDigitalHumanSkillAssetMetadata, selectDigitalHumanSkillsForScope } from '../../digital-humans/skill-assets'
import { findRuntimeTemplateInstall, type RuntimeTemplateInstall } from '../../digital-humans/template-install'
import { log } from '../../logging/product-log'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { type BusinessWorkspaces, requirePartnerFolder } from '../profile/business-workspaces'
import type { PartnerApps } from '../profile/partner-apps'
import type { WorkspaceSessionStorage } from '../profile/workspace-session-storage'
import { contextFileSection, joinSections, promptAssetSection } from './prompt-sections'

/**
 * Under which rules a partner's sessions start. The partner's role decides; of the profile only the apps count then,
 * and the bound agents as a filter. A partner without a role starts under its profile, and gets its role with that.
 */
export class RuntimePolicies {
  constructor(
    private readonly storage: WorkspaceSessionStorage,
    private readonly workspaces: BusinessWorkspaces,
    private readonly apps: Pick<PartnerApps, 'resolveCallableAppIds'>,
    private readonly files: FileAssetService,
  ) {}

  /**
   * Offers the imported function to holders of this object; in the initializer the bare name means
   * the import, not the field. It takes a folder, unlike the methods around it, which take the
   * partner's code.
   */
  findRuntimeTemplateInstall = findRuntimeTemplateInstall

  /** The extra text becomes the first of the sections that follow the role's prompts. */
  getRuntimePolicy(wkpCode: string, extraPromptAppend?: string): SessionRuntimePolicy {
    const extraSections = this.getRuntimePromptExtraSections(wkpCode, extraPromptAppend)
    const install = this.findInstall(wkpCode)
    return install ? this.installPolicy(wkpCode, install, extraSections) : this.bootstrapPolicy(wkpCode, extraSections)
  }

  /**
   * Builds the whole policy for this one field, so a role that cannot be read fails here too.
   * Undefined means that no section had any text.
   */
  getSystemPromptAppend(wkpCode: string, extraPromptAppend?: string): string | undefined {
    return this.getRuntimePolicy(wkpCode, extraPromptAppend).systemPromptAppend
  }

  getRuntimePromptExtraSections(wkpCode: string, extraPromptAppend = ''): string[] {
    // Blank texts are dropped here already, so the extraSectionCount in the logs counts sections
    // with content only.
    return [extraPromptAppend.trim(), contextFileSection(this.storage.readContextFile(wkpCode))].filter(Boolean)
  }

  /**
   * Survives a damaged role, unlike getRuntimePolicy. MaterialLibrary asks here for its switch and
   * so keeps answering while the partner's sessions cannot start. An answer is therefore no sign
   * that a policy can be had.
   */
  getRuntimeRoleProfile(wkpCode: string): DigitalHumanRoleProfile | null {
    let install: RuntimeTemplateInstall | null = null
    try {
      install = this.findInstall(wkpCode)
    } catch (error) {
      log.warn('[digital-human:runtime-prompt] the role cannot be read, its profile stands in', { wkpCode }, error)
    }
    // The profile also stands in when the role is readable but has no roleProfile. The result is
    // null when the profile has none either.
    return install?.policy.roleProfile ?? this.storage.get(wkpCode).digitalHumanRoleProfile
  }

  /** A role that cannot be read fails: without it, sessions would start free of its limits. */
  private findInstall(wkpCode: string): RuntimeTemplateInstall | null {
    const folder = this.findFolder(wkpCode)
    return folder === null ? null : findRuntimeTemplateInstall(folder)
  }

  private findFolder(wkpCode: string): string | null {
    // Covers the search for the folder only. Were the role looked up in here as well, its errors
    // would pass for a missing folder, and the session would start under the profile.
    try {
      return requirePartnerFolder(this.workspaces, wkpCode)
    } catch (error) {
      log.info('[digital-human:runtime-prompt] policy-skip', {
        wkpCode,
        reason: 'workspace-root-missing',
        error: errorText(error),
      })
      return null
    }
  }

  private installPolicy(
    wkpCode: string,
    { instance, policy }: RuntimeTemplateInstall,
    extraSections: readonly string[],
  ): SessionRuntimePolicy {
    const { roleProfile, systemPromptRef, rolePromptRef } = policy
    // All three are undefined for a role without a tool scope. What that means for the skills is
    // left to selectDigitalHumanSkillsForScope.
    const { agents, sources, skills } = roleProfile?.toolScope ?? {}
    const profile = this.storage.get(wkpCode)
    // Both prompts are kept as read, because the hashes and the logged lengths are taken from
    // them; promptAssetSection trims its own copy for the session.
    const systemPrompt = readPromptAsset(this.files, instance.id, 'system')
    const rolePrompt = readPromptAsset(this.files, instance.id, 'role')
    // An agent must be named by the role and enabled in the profile: with a and b in the role and
    // b and c in the profile, only b is allowed. The role's prompts stand before the extra
    // sections, so these cannot come ahead of them.
    const result: SessionRuntimePolicy = {
      ...promptAppend([
        promptAssetSection('system', systemPrompt),
        promptAssetSection('role', rolePrompt),
        ...extraSections,
      ]),
      systemPromptPreset: DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET,
      enabledSourceSlugs: uniqueStrings(sources),
      allowedAgentSlugs: uniqueStrings(agents).filter(slug => profile.enabledAgentSlugs.includes(slug)),
      allowedSkillSlugs: selectDigitalHumanSkillsForScope(listDigitalHumanSkillAssetMetadata(wkpCode), skills).map(
        ({ slug }) => slug,
      ),
      appDependencyIds: this.apps.resolveCallableAppIds(wkpCode, profile),
      features: { materialLibrary: isMaterialLibraryOn(roleProfile) },
      runtime: {
        source: 'runtime-policy',
        digitalHumanInstanceId: instance.id,
        runtimePolicyRef: instance.runtimePolicyRef,
        systemPromptRef,
        rolePromptRef,
        systemPromptHash: promptContentHash(systemPrompt),
        rolePromptHash: promptContentHash(rolePrompt),
      },
    }
    // Logs counts, references and hashes, but not the prompt texts themselves.
    log.info('[digital-human:runtime-prompt] policy-loaded', {
      ...countsOf(wkpCode, result, extraSections),
      ...result.runtime,
      systemPromptChars: systemPrompt.length,
      rolePromptChars: rolePrompt.length,
    })
    return result
  }

  /**
   * Grants no sources and no skills, since those come from a role alone, and takes over the
   * profile's agents unfiltered. Its runtime has nothing but the source, so check that before
   * reading an instance id or a hash.
   */
  private bootstrapPolicy(wkpCode: string, extraSections: readonly string[]): SessionRuntimePolicy {
    const profile = this.storage.get(wkpCode)
    const result: SessionRuntimePolicy = {
      ...promptAppend(extraSections),
      systemPromptPreset: DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET,
      enabledSourceSlugs: [],
      allowedAgentSlugs: profile.enabledAgentSlugs,
      allowedSkillSlugs: [],
      appDependencyIds: this.apps.resolveCallableAppIds(wkpCode, profile),
      features: { materialLibrary: isMaterialLibraryOn(profile.digitalHumanRoleProfile) },
      runtime: { source: 'runtime-bootstrap' },
    }
    log.info('[digital-human:runtime-prompt] bootstrap-policy', countsOf(wkpCode, result, extraSections))
    return result
  }
}

/**
 * Leaves the key out when no text remains. Both policies spread the result, so the key is either
 * missing or holds a text that isn't empty.
 */
function promptAppend(sections: readonly string[]): Pick<SessionRuntimePolicy, 'systemPromptAppend'> {
  const systemPromptAppend = joinSections(sections)
  return systemPromptAppend ? { systemPromptAppend } : {}
}

/** What a log may say of a policy. */
const countsOf = (wkpCode: string, policy: SessionRuntimePolicy, extraSections: readonly string[]) => ({
  wkpCode,
  preset: policy.systemPromptPreset,
  promptChars: policy.systemPromptAppend?.length ?? 0,
  extraSectionCount: extraSections.length,
  agentCount: policy.allowedAgentSlugs.length,
  sourceCount: policy.enabledSourceSlugs.length,
  skillCount: policy.allowedSkillSlugs.length,
  appCount: policy.appDependencyIds.length,
})
